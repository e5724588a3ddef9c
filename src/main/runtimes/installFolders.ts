/** The folders that vendors install their command-line programs in, and environments in which they are found. */
import { delimiter, join } from 'node:path'
import { homeFolder } from '../../shell/folders'
import { findInDirs } from './findProgram'

export type Environment = Readonly<Record<string, string | undefined>>

/** Where Claude Code's own installer puts it. */
export const claudeInstallDirs = (home = homeFolder()): readonly string[] => [join(home, '.local', 'bin')]

/** Where package managers put programs. A person may have Claude Code or a vendor's tool from one of them. */
export const packageDirs = (home = homeFolder()): readonly string[] => [
  join(home, '.bun', 'bin'),
  join(home, '.npm-global', 'bin'),
  '/opt/homebrew/bin',
  '/usr/local/bin',
]

/** The home that vendors' installers write under. */
export const toolsHome = (): string => process.env.AI_TOOLS_HOME || homeFolder()

const toolInstallDirs = (): readonly string[] => [
  ...new Set([toolsHome(), homeFolder()].map(home => join(home, '.local', 'bin'))),
]

/** Finds a vendor's tool by its name. */
export const findTool = (name: string, env: Environment = process.env): string | undefined =>
  findInDirs(name, [...pathFolders(env), ...toolInstallDirs(), ...packageDirs()])

/** What a vendor's tool runs with. */
export const toolEnv = (env: Environment = process.env): Environment => withFolders(env, toolInstallDirs())

/** What a vendor's installer runs with. */
export const installerEnv = (env: Environment = process.env): Environment => {
  const home = process.env.AI_TOOLS_HOME
  return { ...toolEnv(env), ...(home && { HOME: home }) }
}

/** An environment in which Claude Code is found right after it was installed. */
export const withInstallDirs = (env: Environment): Environment => withFolders(env, claudeInstallDirs())

/** Lets this process, and all that it starts, find what Claude Code's installer installs. */
export const addInstallDirsToPath = (): void => {
  process.env.PATH = withInstallDirs({ PATH: process.env.PATH }).PATH
}

/** Without what npm and Node were told for this start only. */
export const withoutStartOptions = (env: Environment): Environment =>
  Object.fromEntries(
    Object.entries(env).filter(
      ([name, value]) => value !== undefined && !/^npm_/i.test(name) && name !== 'NODE_OPTIONS',
    ),
  )

/** The folders of an environment's PATH. */
export const pathFolders = (env: Environment): readonly string[] =>
  (env[pathName(env)] ?? '').split(delimiter).filter(Boolean)

/** A copy of an environment whose PATH begins with some folders. */
export const withFoldersFirst = (env: Environment, folders: readonly string[]): Environment => ({
  ...env,
  [pathName(env)]: [...folders, ...pathFolders(env)].join(delimiter),
})

/** A copy whose PATH ends with the folders that it lacked. */
export const withFolders = (env: Environment, folders: readonly string[]): Environment => ({
  ...env,
  [pathName(env)]: [...new Set([...pathFolders(env), ...folders])].join(delimiter),
})

/** Windows calls it "Path", and a copy of the environment no longer finds it by another case. */
const pathName = (env: Environment) =>
  'PATH' in env ? 'PATH' : (Object.keys(env).find(name => name.toUpperCase() === 'PATH') ?? 'PATH')
