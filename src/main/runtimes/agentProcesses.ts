/** The programs that agents run on. Each leads a process group of its own, so that it ends with all it started. */
import { execFile, spawn, type ChildProcess, type ChildProcessWithoutNullStreams } from 'node:child_process'
import { promisify } from 'node:util'
import type { SpawnOptions } from '@anthropic-ai/claude-agent-sdk'
import type { Environment } from './installFolders'
import { endGroup, inOwnGroup, type ProgramStart } from './platform'

const running = new Set<ChildProcess>()

/** Starts a program that ends with the app at the latest. */
export const startAgentProcess = (
  start: ProgramStart,
  options: { readonly cwd: string | undefined; readonly env: Environment },
): ChildProcessWithoutNullStreams => {
  const child = spawn(start.file, start.args, { ...options, ...inOwnGroup(start) })
  running.add(child)
  const forget = (): void => void running.delete(child)
  return child.once('exit', forget).once('close', forget)
}

/** Starts Claude Code for the agent SDK, which ends it by the signal. `complain` gets what it prints as errors. */
export const startClaudeCode = (
  { command, args, cwd, env, signal }: SpawnOptions,
  complain: (text: string) => void = () => undefined,
): ChildProcessWithoutNullStreams => {
  const child = startAgentProcess({ file: command, args }, { cwd, env })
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
  const asked = promisify(execFile)('ps', ['-o', 'args=', '-p', String(pid)])
  // Nothing has the id, or the system has no such program to ask.
  const { stdout } = await asked.catch(() => ({ stdout: '' }))
  if (!stdout.includes('--output-format stream-json')) return
  const kill = (signal?: NodeJS.Signals | number): boolean => process.kill(pid, signal)
  await endGroup({ pid, exitCode: null, signalCode: null, kill }).catch(() => undefined)
}

/** Ends every agent's program and whatever it started. */
export const endAgentProcesses = async (): Promise<void> => {
  await Promise.all([...running].map(child => endGroup(child)))
}
