/** Claude Code as a program: where it is, which version it is, and its own updater. */
import { createRequire } from 'node:module'
import { join } from 'node:path'
import type { Options } from '@anthropic-ai/claude-agent-sdk'
import { PRODUCT_NAME } from '../../shared/app/brand'
import { messageOf } from '../../shared/basics/messageOf'
import { homeFolder } from '../../shell/folders'
import { findInDirs } from './findProgram'
import { claudeInstallDirs, type Environment, packageDirs, pathFolders } from './installFolders'
import { runProgram } from './runProgram'
import { compareVersions, programVersion } from './versions'

/** The app can't work with one that is older. */
export const OLDEST_CLAUDE = '2.1.280'

const ENDING = process.platform === 'win32' ? '.exe' : ''
const PROGRAM = `claude${ENDING}`

/** The Claude Code that the person installed. */
export const installedClaude = (env: Environment = process.env, home = homeFolder()): string | undefined =>
  findInDirs(PROGRAM, placesOf(env, home))

/**
 * The folder of a sound one behind others. The PATH stays as it is: agents would get that folder's other programs too,
 * such as another Node than the project's.
 */
let preferred: readonly string[] = []

const placesOf = (env: Environment, home: string): readonly string[] => [
  ...preferred,
  ...pathFolders(env),
  ...claudeInstallDirs(home),
  ...packageDirs(home),
]

type KnownClaude = { readonly program: string; readonly version: string | undefined }

/**
 * The first Claude Code that starts and is new enough, or else the first of all. Somebody who can't update the one that a
 * package manager brought installs another, and from then on the app takes that one.
 */
export const soundClaude = async (env: Environment, oldest = '0'): Promise<KnownClaude | undefined> => {
  let first: KnownClaude | undefined
  for (const folder of new Set(placesOf(env, homeFolder()))) {
    const program = findInDirs(PROGRAM, [folder])
    if (!program) continue
    const found = { program, version: await claudeVersion(program, env) }
    first ??= found
    if (!found.version || compareVersions(found.version, oldest) < 0) continue
    if (found !== first) preferred = [folder]
    return found
  }
  return first
}

/** The options of every Claude Code that the app starts. */
export const EVERY_SESSION = {
  // Or each new session would ask its model for one, which is paid for.
  title: PRODUCT_NAME,
  // The agents of other projects could write to it otherwise, and so could the person's own sessions in a terminal.
  settings: { crossSessionInbound: 'refuse' },
  // Older versions read them nowhere else.
  settingsDelivery: 'argv',
} as const satisfies Options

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

const VERSION_MS = 15_000
const UPDATE_MS = 300_000

/** Nothing when the program doesn't start or says nothing of a version. */
export const claudeVersion = (program: string, env: Environment): Promise<string | undefined> =>
  programVersion(program, env, VERSION_MS)

/** Has Claude Code update itself. */
export const updateClaude = async (program: string, env: Environment): Promise<void> => {
  try {
    await runProgram({ file: program, args: ['update'] }, { env, limitMs: UPDATE_MS })
  } catch (error) {
    const said = messageOf(error)
    const lastLine = said.slice(said.lastIndexOf('\n') + 1)
    throw new Error(`Claude Code couldn't update itself. ${lastLine}`.trim(), { cause: error })
  }
}
