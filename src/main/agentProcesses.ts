/** The programs that agents run on. Each leads a process group of its own, so that it ends with all it started. */
import { spawn, type ChildProcess } from 'node:child_process'
import type { SpawnedProcess, SpawnOptions } from '@anthropic-ai/claude-agent-sdk'
import { endGroup, inOwnGroup } from './platform'

const running = new Set<ChildProcess>()

/** Starts Claude Code for the agent SDK. */
export const startClaudeCode = ({ command, args, cwd, env, signal }: SpawnOptions): SpawnedProcess => {
  const options = { cwd, env, signal, ...inOwnGroup({ file: command, args }) }
  const child = spawn(command, args, { ...options, stdio: ['pipe', 'pipe', 'ignore'] })
  running.add(child)
  child.once('exit', () => running.delete(child))
  return child
}

/** Ends every agent's program and whatever it started. */
export const endAgentProcesses = async (): Promise<void> => {
  await Promise.all([...running].map(child => endGroup(child)))
}
