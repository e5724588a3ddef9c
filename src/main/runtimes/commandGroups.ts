/** The process groups of projects' commands. A group may outlast its command, but not the app, even when that is killed. */
import { spawn, type ChildProcess, type ChildProcessByStdio } from 'node:child_process'
import type { Readable } from 'node:stream'
import { endAfterKill } from './afterKill'
import type { Environment } from './installFolders'
import { endGroup, groupRuns, inOwnGroup, interruptGroup, type ProgramStart } from './platform'

export type Command = ChildProcessByStdio<null, Readable, Readable>

const groups = new Set<ChildProcess>()
const toInterrupt = new WeakSet<ChildProcess>()
let quitting = false

/**
 * Starts a command in a group of its own. It gets no input. `interruptFirst` is for a program that ends what
 * it started in other groups only when it is interrupted.
 */
export const startCommand = (
  folder: string,
  start: ProgramStart,
  env: Environment,
  { interruptFirst = false } = {},
): Command => {
  // Whoever waited for a command that the quit ended would go on with the next one.
  if (quitting) throw new Error('The app is quitting.')
  const child = spawn(start.file, start.args, {
    ...inOwnGroup(start),
    cwd: folder,
    env,
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  groups.add(child)
  keepCurrent()
  if (interruptFirst) toInterrupt.add(child)
  child.once('error', () => forgetOnceEmpty(child)).once('exit', () => forgetOnceEmpty(child))
  return child
}

/** Ends a command and all it started, also when only the latter is left. */
export const endCommand = async (child: ChildProcess): Promise<void> => {
  if (toInterrupt.delete(child)) await interruptGroup(child)
  if (!groups.has(child) || !groupRuns(child)) return
  await endGroup({ pid: child.pid, exitCode: null, signalCode: null, kill: signal => child.kill(signal) })
}

/** Whether the app quits: a command that failed may only have been cut off. */
export const commandsEnded = (): boolean => quitting

/** Ends what still runs of every command, and lets no other start. */
export const endCommands = async (): Promise<void> => {
  quitting = true
  await Promise.all([...groups].map(endCommand))
}

const LOOK_EVERY_MS = 500

/** The id of an empty group is free for others, so it must not be kept. */
const forgetOnceEmpty = (child: ChildProcess): void => {
  if (groupRuns(child)) setTimeout(forgetOnceEmpty, LOOK_EVERY_MS, child).unref()
  else {
    groups.delete(child)
    keepCurrent()
  }
}

const keepCurrent = (): void =>
  endAfterKill(
    groups,
    [...groups].flatMap(({ pid }) => pid ?? []),
  )
