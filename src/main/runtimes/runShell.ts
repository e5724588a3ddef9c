/** Runs a project's own commands to their end: its checks, its build, the set-up of a checkout. */
import { createInterface } from 'node:readline'
import { stripVTControlCharacters } from 'node:util'
import { endOfText } from '../../shared/basics/cutText'
import { MINUTE } from '../../shared/basics/durations'
import { messageOf } from '../../shared/basics/messageOf'
import { timeLimit } from '../basics/timeLimit'
import { endCommand, startCommand, type Command } from './commandGroups'
import type { Environment } from './installFolders'
import { withoutKeys } from './keys'
import { NOT_TRUSTED, programsMayRun } from './ownPrograms'
import { commandShell, type ProgramStart } from './platform'

export type CommandResult = {
  /** It exited with code 0, and nobody had stopped it. */
  readonly ok: boolean
  /** The end of all it printed, without colours. */
  readonly output: string
}

export type RunOptions = {
  readonly timeoutMs?: number | undefined
  /** Ends the command and all it started, as the time-out does. */
  readonly signal?: AbortSignal | undefined
  readonly env?: Environment
  /** See `startCommand`. */
  readonly interruptFirst?: boolean
  /** Gets every line that it prints, while the result has only the last ones. */
  readonly onLine?: (line: string) => void
}

/**
 * Runs a command line through the person's login shell, in a folder. The signal ends it and all it started, and so does
 * the end of the app: the next start does what was cut off once more, in the same folder.
 */
export const runShell = (
  folder: string,
  command: string,
  timeoutMs?: number,
  signal?: AbortSignal,
): Promise<CommandResult> => runCommand(folder, commandShell(withoutKeys(command)), { timeoutMs, signal })

const STOPPED = '[Stopped.]'

/** Runs a program in a folder. It never rejects: why the program couldn't start is its output. */
export const runCommand = async (
  folder: string,
  start: ProgramStart,
  { timeoutMs = 10 * MINUTE, signal, env = process.env, interruptFirst, onLine }: RunOptions,
): Promise<CommandResult> => {
  if (!(await programsMayRun(folder))) return { ok: false, output: NOT_TRUSTED }
  if (signal?.aborted) return { ok: false, output: STOPPED }
  try {
    // The variables ask tools for plain output and no questions.
    const child = startCommand(folder, start, { ...env, CI: '1', FORCE_COLOR: '0' }, { interruptFirst })
    for (const input of onLine ? [child.stdout, child.stderr] : []) {
      createInterface({ input }).on('line', line => onLine?.(stripVTControlCharacters(line)))
    }
    return await resultOf(child, timeoutMs, signal)
  } catch (error) {
    return { ok: false, output: messageOf(error) }
  }
}

/** How long the output may stay open after the exit: what the command left running may hold it for ever. */
const AFTER_EXIT_MS = 2000

/** How long a command that was stopped is waited for. */
const AFTER_STOP_MS = 5000

const resultOf = (
  child: Command,
  timeoutMs: number,
  signal: AbortSignal | undefined,
): Promise<CommandResult> =>
  new Promise((resolve, reject) => {
    let stopNote: string | undefined
    const stop = (note: string): void => {
      stopNote ??= note
      void endCommand(child)
      waitAtMost(AFTER_STOP_MS, settle)
    }
    const abort = (): void => stop(STOPPED)

    // One thing is waited for at a time: the time-out, then the exit, then the end of the output.
    let endWait: (() => void) | undefined
    const waitAtMost = (ms: number, then: () => void): void => {
      endWait?.()
      endWait = timeLimit(ms, then)
    }
    const stopWaiting = (): void => {
      endWait?.()
      signal?.removeEventListener('abort', abort)
    }
    const settle = (): void => {
      stopWaiting()
      const output = stopNote ? `${printed()}\n${stopNote}` : printed()
      resolve({ ok: child.exitCode === 0 && !stopNote, output: endOfText(output, LONGEST_OUTPUT) })
    }

    child.on('error', error => {
      stopWaiting()
      reject(error)
    })
    const printed = collectOutput(child)
    child.once('exit', () => waitAtMost(AFTER_EXIT_MS, settle)).once('close', settle)
    signal?.addEventListener('abort', abort)
    waitAtMost(timeoutMs, () => stop(`[Stopped after ${Math.round(timeoutMs / MINUTE)} minutes.]`))
  })

export const LONGEST_OUTPUT = 12_000

/** Far more is kept than is given, because colour codes count until the end. */
const KEPT_OUTPUT = 100_000

/** Gives the function that tells what a command has printed so far. */
export const collectOutput = ({ stdout, stderr }: Command): (() => string) => {
  let output = ''
  for (const stream of [stdout, stderr]) {
    stream.setEncoding('utf8').on('data', (text: string) => {
      output += text
      if (output.length > 2 * KEPT_OUTPUT) output = output.slice(-KEPT_OUTPUT)
    })
  }
  return () => stripVTControlCharacters(output)
}
