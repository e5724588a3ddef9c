/** The programs that agents run on. Each leads a process group of its own, so that it ends with all it started. */
import { execFile, spawn, type ChildProcess, type ChildProcessWithoutNullStreams } from 'node:child_process'
import { promisify } from 'node:util'
import type { SpawnOptions } from '@anthropic-ai/claude-agent-sdk'
import type { Environment } from './installFolders'
import { endAfterKill } from './afterKill'
import { FIRST_OPEN, withKeysApart } from './keys'
import { endGroup, inOwnGroup, type ProgramStart } from './platform'

/** With the way to end each. */
const running = new Map<ChildProcess, () => Promise<void>>()
/** Programs that are being ended with their commands. */
const endings = new Set<Promise<unknown>>()

type StartOptions = {
  readonly cwd: string | undefined
  readonly env: Environment
  /** Each is written to a pipe that the program finds open, from `FIRST_OPEN` on. */
  readonly secrets?: readonly string[]
}

/** Starts a program that ends with the app at the latest: as a group, unless there is another way to `end` it. */
export const startAgentProcess = (
  start: ProgramStart,
  { secrets = [], ...options }: StartOptions,
  end?: () => Promise<void>,
): ChildProcessWithoutNullStreams => {
  const child = spawn(start.file, start.args, {
    ...options,
    ...inOwnGroup(start),
    stdio: ['pipe', 'pipe', 'pipe', ...secrets.map(() => 'pipe' as const)],
  })
  secrets.forEach((secret, at) => {
    const pipe = child.stdio[FIRST_OPEN + at]
    // A program that ends first has no use for it.
    if (pipe && 'end' in pipe) pipe.on('error', () => undefined).end(secret)
  })
  running.set(child, end ?? (() => endGroup(child)))
  keepWithApp(child)
  return child.once('exit', () => forget(child)).once('close', () => forget(child))
}

/** Starts Claude Code for the agent SDK, which ends it by the signal. `complain` gets what it prints as errors. */
export const startClaudeCode = (
  { command, args, cwd, env, signal }: SpawnOptions,
  complain: (text: string) => void = () => undefined,
): ChildProcessWithoutNullStreams => {
  const child = startAgentProcess({ file: command, args }, { cwd, ...withKeysApart(env) })
  // Ended alone, it would leave behind what it started.
  const end = (): void => void endGroup(child)
  signal.addEventListener('abort', end, { once: true })
  child.once('exit', () => signal.removeEventListener('abort', end))
  child.stderr.setEncoding('utf8').on('data', complain)
  return child
}

/**
 * Ends a Claude Code that an earlier run of the app started and left behind when it crashed; it would work on beside
 * the one that takes over. Any other program that has its id by now is let be.
 */
export const endStray = async (pid: number): Promise<void> => {
  if ((await ps('-o', 'args=', '-p', String(pid))).includes('--output-format stream-json'))
    await endGroupOf(pid)
}

/** Ends a program that runs its commands in groups of their own, and leaves them running when it is ended itself. */
export const endWithCommands = async (child: ChildProcess): Promise<void> => {
  const ending = groupsBelow(child).then(groups => Promise.all([endGroup(child), ...groups.map(endGroupOf)]))
  endings.add(ending)
  await ending.finally(() => endings.delete(ending))
}

/** The groups in which programs' commands run, as they were seen last. */
const commands = new Map<ChildProcess, readonly number[]>()
const looks = new Map<ChildProcess, NodeJS.Timeout>()
const FIRST_LOOK_MS = 300
const LOOK_EVERY_MS = 1000

/**
 * Notes the commands of such a program for as long as there are any: once it has been killed, nobody could tell which are
 * its own. They then end with it, and with the app. Called whenever it may have started one.
 */
export const watchCommands = (child: ChildProcess, wait = FIRST_LOOK_MS): void => {
  if (!running.has(child) || looks.has(child)) return
  const look = async (): Promise<void> => {
    looks.delete(child)
    const groups = await groupsBelow(child)
    if (!running.has(child)) return
    commands.set(child, groups)
    keepWithApp(child, groups)
    if (groups.length) watchCommands(child, LOOK_EVERY_MS)
  }
  looks.set(child, setTimeout(() => void look(), wait).unref())
}

/** Has a program, and its commands in these groups, end with the app however that ends: it would go on asking its model. */
const keepWithApp = (child: ChildProcess, groups: readonly number[] = []): void =>
  endAfterKill(child, child.pid ? [child.pid, ...groups] : [])

/** A program has ended. */
const forget = (child: ChildProcess): void => {
  running.delete(child)
  clearTimeout(looks.get(child))
  looks.delete(child)
  const left = commands.get(child) ?? []
  commands.delete(child)
  endAfterKill(child, [])
  if (!left.length) return
  const ending = Promise.all(left.map(endGroupOf)).finally(() => endings.delete(ending))
  endings.add(ending)
}

/** Ends one of them, and whatever it started. */
export const endAgentProcess = async (pid: number | undefined): Promise<void> => {
  for (const [child, end] of running) if (pid !== undefined && child.pid === pid) await end()
}

/** Ends every agent's program and whatever it started. */
export const endAgentProcesses = async (): Promise<void> => {
  await Promise.all([...[...running.values()].map(end => end()), ...endings])
}

/** The groups that are led by what a running child has started, at any depth. */
const groupsBelow = async (child: ChildProcess): Promise<readonly number[]> => {
  const rows = (await ps('-A', '-o', 'pid=', '-o', 'ppid=', '-o', 'pgid=')).trim().split('\n')
  const all = rows.map(row => row.trim().split(/\s+/).map(Number))
  const below = (parent: number | undefined): readonly number[] =>
    all.flatMap(([pid = 0, itsParent, group]) =>
      pid && itsParent === parent ? [...(group === pid ? [pid] : []), ...below(pid)] : [],
    )
  return running.has(child) ? below(child.pid) : []
}

/** A group that is gone meanwhile needs no ending. */
const endGroupOf = (pid: number): Promise<void> => {
  const kill = (signal?: NodeJS.Signals | number): boolean => process.kill(pid, signal)
  return endGroup({ pid, exitCode: null, signalCode: null, kill }).catch(() => undefined)
}

/** Says nothing when no process fits, or the system has no such program to ask. */
const ps = (...args: readonly string[]): Promise<string> =>
  promisify(execFile)('ps', args, { windowsHide: true }).then(
    ({ stdout }) => stdout,
    () => '',
  )
