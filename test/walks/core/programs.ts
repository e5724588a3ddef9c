/**
 * Runs git and other programs for a walk from one small shell. This process is large, and the system takes most of a
 * walk's time to copy it for each program that it starts itself.
 */
import { type ChildProcessByStdio, spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import type { Environment } from '../../../src/main/runtimes/installFolders'
import { quoteArg } from '../../../src/main/runtimes/platform'
import type * as runProgramModule from '../../../src/main/runtimes/runProgram'
import { atFileEnd } from '../../kit/cleanup'

type Job = {
  readonly folder: string
  /** What the shell does there. */
  readonly line: string
  readonly env?: Environment
  readonly input?: string | Uint8Array | undefined
  readonly encoding?: BufferEncoding | undefined
}

type Ended = { readonly exitCode: number; readonly stdout: string; readonly stderr: string }

class Shell {
  readonly #env = { ...process.env }
  readonly #folder = mkdtempSync(join(tmpdir(), 'programs-'))
  readonly #program: ChildProcessByStdio<Writable, Readable, null>
  readonly #waiting = new Map<string, (exitCode: number) => void>()
  #said = ''
  #count = 0

  constructor() {
    this.#program = spawn('sh', [], { stdio: ['pipe', 'pipe', 'inherit'] })
    this.#program.stdout.setEncoding('utf8').on('data', (text: string) => this.#hear(text))
    // It is there for whoever comes, and no sign that anything moves.
    this.#program.unref()
    for (const stream of [this.#program.stdin, this.#program.stdout])
      if ('unref' in stream && typeof stream.unref === 'function') stream.unref()
  }

  get running(): number {
    return this.#waiting.size
  }

  async run({ folder, line, env = process.env, input = '', encoding = 'utf8' }: Job): Promise<Ended> {
    this.#count += 1
    const job = String(this.#count)
    const file = join(this.#folder, job)
    const [stdin, stdout, stderr] = [`${file}.in`, `${file}.out`, `${file}.err`]
    if (input) writeFileSync(stdin, input)
    const streams = `<${input ? stdin : '/dev/null'} >${stdout} 2>${stderr}`
    const script = ['set -e', `cd ${quoteArg(folder)}`, ...this.#changes(env), line].join('\n')
    const exitCode = await new Promise<number>(resolve => {
      this.#waiting.set(job, resolve)
      // Asked for its jobs, the shell lets go of those that have ended.
      this.#program.stdin.write(`{ (\n${script}\n) ${streams}; echo ${job} $?; } &\njobs >/dev/null\n`)
    })
    const ended = { exitCode, stdout: readFileSync(stdout, encoding), stderr: readFileSync(stderr, 'utf8') }
    for (const used of [stdin, stdout, stderr]) rmSync(used, { force: true })
    return ended
  }

  end(): void {
    this.#program.kill()
    rmSync(this.#folder, { recursive: true, force: true })
  }

  /** What makes of the shell's environment another one. */
  #changes(env: Environment): readonly string[] {
    const names = Object.keys({ ...this.#env, ...env }).filter(name => env[name] !== this.#env[name])
    return names.map(name => {
      const value = env[name]
      return value === undefined ? `unset ${name}` : `export ${name}=${quoteArg(value)}`
    })
  }

  #hear(text: string): void {
    this.#said += text
    for (const [, job = '', exitCode] of this.#said.matchAll(/^(\d+) (\d+)\n/gm)) {
      this.#waiting.get(job)?.(Number(exitCode))
      this.#waiting.delete(job)
    }
    this.#said = this.#said.slice(this.#said.lastIndexOf('\n') + 1)
  }
}

let shell: Shell | undefined

const run = (job: Job): Promise<Ended> => {
  if (!shell) {
    shell = new Shell()
    atFileEnd(() => {
      shell?.end()
      shell = undefined
    })
  }
  return shell.run(job)
}

export const programs = {
  /** How many are running. */
  get running(): number {
    return shell?.running ?? 0
  },

  /** Runs a line as somebody types it; gives whether it went through. */
  type: async (folder: string, line: string, env?: Environment): Promise<boolean> =>
    (await run({ folder, line, env: { ...process.env, ...env } })).exitCode === 0,

  /** What the engine gets in the place of its own way to run them. None has a limit: this computer may be busy. */
  engine: async (original: () => Promise<typeof runProgramModule>): Promise<typeof runProgramModule> => {
    const real = await original()
    return {
      ...real,
      runProgram: async (start, how) => {
        if (how.endsWithApp) return real.runProgram(start, how)
        const { folder = process.env.HOME ?? '/', env, input, encoding } = how
        const line = `exec ${[start.file, ...start.args].map(arg => quoteArg(arg)).join(' ')}`
        const { exitCode, stdout, stderr } = await run({ folder, line, env, input, encoding })
        if (exitCode === 0) return stdout
        throw new real.ProgramFailure({ stdout, stderr, exitCode, ending: `It ended with code ${exitCode}.` })
      },
    }
  },
}
