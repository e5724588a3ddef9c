/** Runs a command-line program to its end: a vendor's, git, or GitHub's. */
import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import { homeFolder } from '../../shell/folders'
import { timeLimit } from '../basics/timeLimit'
import { startAgentProcess } from './agentProcesses'
import type { Environment } from './installFolders'
import { endGroup, inOwnGroup, type ProgramStart } from './platform'

type ProgramRun = {
  readonly env: Environment
  readonly limitMs: number
  /** The home folder unless given. */
  readonly folder?: string
  readonly input?: string | undefined
  /** In bytes, for its output and its complaints each. */
  readonly mostOutput?: number
  /** What its output is written in: "latin1" keeps every byte as a letter of its own. */
  readonly encoding?: BufferEncoding | undefined
  /** It is ended when the app quits, instead of being left to finish. */
  readonly endsWithApp?: boolean
}

/** A program ran and didn't succeed. The message is what it said: its complaints, or else its output. */
export class ProgramFailure extends Error {
  readonly stdout: string
  readonly stderr: string
  /** Null when it didn't end by itself. */
  readonly exitCode: number | null
  /** How it ended, as a sentence. */
  readonly ending: string

  constructor(ended: Pick<ProgramFailure, 'stdout' | 'stderr' | 'exitCode' | 'ending'>) {
    super(ended.stderr.trim() || ended.stdout.trim() || ended.ending)
    this.stdout = ended.stdout
    this.stderr = ended.stderr
    this.exitCode = ended.exitCode
    this.ending = ended.ending
  }
}

/** Gives what a program printed. At its time limit it is ended with all that it started. */
export const runProgram = (
  start: ProgramStart,
  { env, limitMs, folder = homeFolder(), input, mostOutput = 1024 * 1024, encoding, endsWithApp }: ProgramRun,
): Promise<string> =>
  new Promise((resolve, reject) => {
    const child = endsWithApp
      ? startAgentProcess(start, { cwd: folder, env })
      : spawn(start.file, start.args, { ...inOwnGroup(start), cwd: folder, env })
    let problem: string | undefined
    const stop = (why: string): void => {
      if (!problem) void endGroup(child)
      problem ??= why
    }
    let stopWaiting = timeLimit(limitMs, () => stop('It took too long.'))
    child.on('error', error => {
      stopWaiting()
      if ('code' in error && error.code === 'ENOENT') error.message = missing(start.file, folder)
      reject(error)
    })
    const [stdout, stderr] = [child.stdout, child.stderr].map(stream => {
      const chunks: Buffer[] = []
      let size = 0
      stream.on('data', (chunk: Buffer) => {
        size += chunk.length
        if (size > mostOutput) stop('It printed too much.')
        else chunks.push(chunk)
      })
      return chunks
    })
    // A program that ends without reading its input tells why by its exit.
    child.stdin.on('error', () => undefined).end(input)
    // What it left running may hold its output open for ever. One more round of the loop reads what has arrived.
    child.on('exit', () => {
      stopWaiting()
      const letGo = (): void => [child.stdout, child.stderr].forEach(stream => stream.destroy())
      const timer = setTimeout(() => setImmediate(letGo), 1000)
      stopWaiting = () => clearTimeout(timer)
    })
    child.on('close', (code, signal) => {
      stopWaiting()
      if (code === 0 && !problem) return resolve(textOf(stdout, encoding))
      return reject(
        new ProgramFailure({
          stdout: textOf(stdout),
          stderr: textOf(stderr),
          exitCode: problem ? null : code,
          ending: problem ?? `It ended with ${signal ?? `code ${code}`}.`,
        }),
      )
    })
  })

/** Of both, the system says only that something isn't there. */
const missing = (file: string, folder: string): string =>
  existsSync(folder) ? `${basename(file)} isn't installed.` : `The folder ${folder} isn't there.`

const textOf = (chunks: readonly Buffer[] = [], encoding?: BufferEncoding): string =>
  Buffer.concat(chunks).toString(encoding)
