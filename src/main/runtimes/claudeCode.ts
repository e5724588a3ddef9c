/** Claude Code as a program: where it is, which version it is, and its own updater. */
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { homeFolder } from '../../shell/folders'
import { findInDirs } from './findProgram'
import { claudeInstallDirs, type Environment, packageDirs, pathFolders } from './installFolders'
import { runProgram } from './runProgram'

const ENDING = process.platform === 'win32' ? '.exe' : ''
const PROGRAM = `claude${ENDING}`

/** The Claude Code that the person installed. */
export const installedClaude = (env: Environment = process.env, home = homeFolder()): string | undefined =>
  findInDirs(PROGRAM, [...pathFolders(env), ...claudeInstallDirs(home), ...packageDirs(home)])

/** Where Claude Code's own installer puts it, whether it is there or not. */
export const usualClaude = (): string => join(homeFolder(), '.local', 'bin', PROGRAM)

const SDK = '@anthropic-ai/claude-agent-sdk'

/** The Claude Code that the agent SDK brings for this system; by itself the SDK runs the same one. */
export const claudeBinaryPath = (): string | undefined => {
  // The packages with the programs are the SDK's own, so only it is sure to find them.
  const { resolve } = createRequire(createRequire(import.meta.url).resolve(SDK))
  const system = `${SDK}-${process.platform}-${process.arch}`
  for (const name of [system, `${system}-musl`]) {
    try {
      return resolve(`${name}/${PROGRAM}`)
    } catch {
      // Only the package that fits this system is installed.
    }
  }
  return undefined
}

/** The first version number in a program's output, such as "2.1.267 (Claude Code)". */
export const parseVersion = (output: string): string | undefined => /\d+\.\d+\.\d+/.exec(output)?.[0]

/** Below zero when the first version is the older one, zero when they are the same. */
export const compareVersions = (one: string, other: string): number => {
  const [ones = [], others = []] = [one, other].map(version => version.split('.').map(Number))
  for (let at = 0; at < Math.max(ones.length, others.length); at += 1) {
    const difference = (ones[at] ?? 0) - (others[at] ?? 0)
    if (difference) return Math.sign(difference)
  }
  return 0
}

const VERSION_MS = 15_000
const UPDATE_MS = 300_000

/** Nothing when the program doesn't start or says nothing of a version. */
export const claudeVersion = async (program: string, env: Environment): Promise<string | undefined> => {
  const start = { file: program, args: ['--version'] }
  return runProgram(start, { env, limitMs: VERSION_MS }).then(parseVersion, () => undefined)
}

/** Has Claude Code update itself. */
export const updateClaude = async (program: string, env: Environment): Promise<void> => {
  try {
    await runProgram({ file: program, args: ['update'] }, { env, limitMs: UPDATE_MS })
  } catch (error) {
    const said = error instanceof Error ? error.message : String(error)
    const lastLine = said.slice(said.lastIndexOf('\n') + 1)
    throw new Error(`Claude Code couldn't update itself. ${lastLine}`.trim(), { cause: error })
  }
}
