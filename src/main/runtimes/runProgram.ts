/** Runs a command-line program of a vendor to its end. */
import { spawn } from 'node:child_process'
import { homeFolder } from '../../shell/folders'
import type { Environment } from './installFolders'
import { endGroup, inOwnGroup, type ProgramStart } from './platform'

const MOST_OUTPUT = 1024 * 1024

/**
 * Gives what a program printed. It gets no input, and at its time limit it is ended with all that it started. When
 * it fails, the message is what it said: its complaints, or else its output.
 */
export const runProgram = (
  { file, args }: ProgramStart,
  { env, limitMs }: { readonly env: Environment; readonly limitMs: number },
): Promise<string> =>
  new Promise((resolve, reject) => {
    const child = spawn(file, args, {
      ...inOwnGroup(),
      cwd: homeFolder(),
      env,
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    let problem: string | undefined
    const stop = (why: string): void => {
      problem = why
      void endGroup(child)
    }
    const limit = setTimeout(() => stop('It took too long.'), limitMs)
    const said = { stdout: '', stderr: '' }
    for (const name of ['stdout', 'stderr'] as const) {
      child[name].setEncoding('utf8').on('data', (text: string) => {
        said[name] += text
        if (said[name].length > MOST_OUTPUT) stop('It printed too much.')
      })
    }
    child.on('error', error => {
      clearTimeout(limit)
      reject(error)
    })
    // What it left running may hold its output open for ever.
    child.on('exit', () =>
      setTimeout(() => [child.stdout, child.stderr].map(stream => stream.destroy()), 1000),
    )
    child.on('close', (code, signal) => {
      clearTimeout(limit)
      if (code === 0 && !problem) return resolve(said.stdout)
      const ended = problem ?? `It ended with ${signal ?? `code ${code}`}.`
      return reject(new Error(said.stderr.trim() || said.stdout.trim() || ended))
    })
  })
