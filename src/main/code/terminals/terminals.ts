/** The person's shells: at most one for each project. Whatever the window does, a shell lives until it ends or is killed. */
import type { ChildProcess } from 'node:child_process'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { TerminalReplay } from '../../../shared/channels/files'
import { inOwnGroup, loginShell } from '../../runtimes/platform'
import { Replay } from './replay'
import { shellEnv } from './shellEnv'
import type { FromHost, ShellStart, ToHost } from './shellHost'
import { hostShell } from './shellHost'

type TerminalEvents = {
  readonly data: (projectId: string, text: string) => void
  readonly exit: (projectId: string, exitCode: number) => void
}

type Shell = {
  readonly host: ChildProcess
  /** Fails with a sentence for the person when there can be no shell. */
  readonly started: Promise<void>
  readonly replay: Replay
  exitCode: number | null
}

const shells = new Map<string, Shell>()

/** The processes that were told to end and haven't yet. */
const ending = new Set<Promise<unknown>>()

/** Starts the project's shell unless it runs, and answers what it has printed so far. */
export const openTerminal = async (
  projectId: string,
  folder: string,
  columns: number,
  rows: number,
  events: TerminalEvents,
): Promise<TerminalReplay> => {
  const size = { columns: atLeast(2, columns), rows: atLeast(1, rows) }
  let shell = running(projectId)
  if (shell) {
    tell(shell, { type: 'resize', ...size })
    tell(shell, { type: 'watch' })
  } else {
    shell = start(projectId, folder, size, events)
    shells.set(projectId, shell)
  }
  await shell.started
  // Nothing may wait from here on: what the shell prints next has to reach the window after this answer.
  return { replay: shell.replay.text(), exitCode: shell.exitCode }
}

/** Types into the shell. */
export const writeTerminal = (projectId: string, text: string): void =>
  tell(running(projectId), { type: 'write', text })

export const resizeTerminal = (projectId: string, columns: number, rows: number): void => {
  if (columns > 0 && rows > 0) tell(running(projectId), { type: 'resize', columns, rows })
}

/** The window has drawn so many characters of what it was sent; a shell that is far ahead of it waits. */
export const terminalDrawn = (projectId: string, characters: number): void =>
  tell(running(projectId), { type: 'drawn', characters })

/** Ends the project's shell. Nothing more is heard of it. */
export const killTerminal = (projectId: string): void => {
  const shell = shells.get(projectId)
  shells.delete(projectId)
  if (shell?.exitCode !== null) return
  const { host } = shell
  if (host.exitCode !== null || host.signalCode !== null || host.pid === undefined) return
  const ended = once(host, 'exit').finally(() => ending.delete(ended))
  ending.add(ended)
  if (host.connected) host.disconnect()
}

/** Resolves when every shell has ended. */
export const stopAllTerminals = async (): Promise<void> => {
  for (const projectId of shells.keys()) killTerminal(projectId)
  await Promise.all(ending)
}

const running = (projectId: string): Shell | undefined => {
  const shell = shells.get(projectId)
  return shell?.exitCode === null ? shell : undefined
}

const atLeast = (least: number, value: number): number => Math.max(least, Math.floor(value) || 0)

const tell = (shell: Shell | undefined, message: ToHost): void => {
  // A failure means that the process is ending, which is heard of on its own.
  if (shell?.host.connected) shell.host.send(message, () => undefined)
}

type Size = { readonly columns: number; readonly rows: number }

/**
 * Each shell has a process of its own: on Linux, whatever a process starts inherits the terminals that it has open,
 * and could type into them.
 */
const start = (projectId: string, folder: string, size: Size, events: TerminalEvents): Shell => {
  if (!existsSync(folder)) throw new Error(`The folder ${folder} is gone.`)
  const { file, args } = loginShell()
  const packageFile = createRequire(import.meta.url).resolve('@lydell/node-pty')
  const given: ShellStart = { packageFile, file, args, ...size }
  const host = spawn(process.execPath, ['-e', `(${hostShell.toString()})(${JSON.stringify(given)})`], {
    ...inOwnGroup(),
    cwd: folder,
    env: shellEnv(),
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  })
  const replay = new Replay()
  const isCurrent = (): boolean => shells.get(projectId) === shell
  const end = (code: number): void => {
    if (shell.exitCode !== null) return
    shell.exitCode = code
    if (isCurrent()) events.exit(projectId, code)
  }
  let isUp = false
  const started = new Promise<void>((resolve, reject) => {
    const fail = (message: string): void => {
      if (isCurrent()) shells.delete(projectId)
      reject(new Error(message))
    }
    host.on('error', error => fail(error.message))
    host.on('message', (message: FromHost) => {
      switch (message.type) {
        case 'started':
          isUp = true
          return resolve()
        case 'failed':
          return fail(message.message)
        case 'data':
          replay.add(message.text)
          if (isCurrent()) events.data(projectId, message.text)
          return
        case 'exit':
          return end(message.code)
        default:
          message satisfies never
      }
    })
    host.on('disconnect', () => (isUp ? end(1) : fail('It ended at once.')))
  })
  const shell: Shell = { host, started, replay, exitCode: null }
  return shell
}
