/** The processes of language servers. Each leads a group of its own, and none outlives the app. */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { endGroup, inOwnGroup, programCommand } from '../../runtimes/platform'
import type { ServerCommand } from './languageServers'

const running = new Set<ChildProcessWithoutNullStreams>()
let quitting = false

export const startServer = (
  [program, ...args]: ServerCommand,
  folder: string,
): ChildProcessWithoutNullStreams => {
  if (quitting) throw new Error('The app is quitting.')
  const start = programCommand(program, args)
  const child = spawn(start.file, start.args, { cwd: folder, ...inOwnGroup(start) })
  const forget = (): void => void running.delete(child)
  running.add(child)
  child.on('error', forget).once('exit', forget)
  // A server that nobody listens to would stall once the pipe is full.
  child.stderr.resume()
  return child
}

/** Ends every server, the editor's and the agents', and lets no other start. */
export const stopLanguageServers = async (): Promise<void> => {
  quitting = true
  await Promise.all([...running].map(child => endGroup(child)))
}
