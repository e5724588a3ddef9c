/** The programs that agents run on. Each leads a process group of its own, so that it ends with all it started. */
import { spawn, type ChildProcess } from 'node:child_process'
import type { SpawnedProcess, SpawnOptions } from '@anthropic-ai/claude-agent-sdk'
import { endGroup, inOwnGroup } from './platform'

const running = new Set<ChildProcess>()

/** Starts Claude Code for the agent SDK, which ends it by the signal. `complain` gets what it prints as errors. */
export const startClaudeCode = (
  { command, args, cwd, env, signal }: SpawnOptions,
  complain: (text: string) => void = () => undefined,
): SpawnedProcess => {
  const child = spawn(command, args, { cwd, env, ...inOwnGroup({ file: command, args }) })
  // Ended alone, it would leave behind what it started.
  const end = (): void => void endGroup(child)
  running.add(child)
  signal.addEventListener('abort', end, { once: true })
  child.once('exit', () => {
    running.delete(child)
    signal.removeEventListener('abort', end)
  })
  child.stderr.setEncoding('utf8').on('data', complain)
  return child
}

/** Ends every agent's program and whatever it started. */
export const endAgentProcesses = async (): Promise<void> => {
  await Promise.all([...running].map(child => endGroup(child)))
}
