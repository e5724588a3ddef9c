/**
 * The programs that a project has installed as packages. They are started as npx would start them, but without it:
 * npx downloads what it doesn't find, and passes the arguments through a shell, on Windows through two.
 */
import { delimiter, dirname, join } from 'node:path'
import { isRecord, isText } from '../../shared/basics/shapes'
import { ANY_TEXT, textInFolderSoon } from '../files/inFolder'
import { findInDirs } from './findProgram'
import { pathFolders, withFoldersFirst, type Environment } from './installFolders'
import { quoteArg } from './platform'
import { runCommand, type CommandResult, type RunOptions } from './runShell'

type PackageProgram = {
  readonly name: string
  /** The packages that bring it, in the order to try. */
  readonly packages: readonly string[]
}

/** Runs a program of a project. The arguments reach it as they are, and the variables are added to the app's. */
export const runPackageProgram = async (
  folder: string,
  program: PackageProgram,
  args: readonly string[],
  { variables, ...options }: Omit<RunOptions, 'env'> & { readonly variables?: Environment },
): Promise<CommandResult> => {
  const script = await findScript(folder, program)
  if (!script) {
    return {
      ok: false,
      output: `${program.name} isn't installed here. Install the project's packages first.`,
    }
  }
  const env = withFoldersFirst({ ...process.env, ...variables }, moduleFolders(folder).map(programFolder))
  return runCommand(folder, { file: personsNode(), args: [script, ...args] }, { ...options, env })
}

/** A command line that finds the project's programs as a package script does. A login shell may have reset the PATH. */
export const withPackagePrograms = (folder: string, line: string): string => {
  if (process.platform === 'win32') return line
  const path = [programFolder(join(folder, 'node_modules')), ...pathFolders(process.env)].join(delimiter)
  return `export PATH=${quoteArg(path)}:"$PATH"; ${line}`
}

/** What a folder's package.json holds. One that can't be read counts as empty. */
export const readManifest = async (folder: string): Promise<Readonly<Record<string, unknown>>> => {
  try {
    const manifest: unknown = JSON.parse((await textInFolderSoon(folder, 'package.json', ANY_TEXT)) ?? '{}')
    return isRecord(manifest) ? manifest : {}
  } catch {
    return {}
  }
}

export const isInstalled = async (folder: string, program: PackageProgram): Promise<boolean> =>
  (await findScript(folder, program)) !== undefined

const findScript = async (
  folder: string,
  { name, packages }: PackageProgram,
): Promise<string | undefined> => {
  const homes = moduleFolders(folder).flatMap(modules => packages.map(known => join(modules, known)))
  for (const home of homes) {
    const { bin } = await readManifest(home)
    const script = isRecord(bin) ? bin[name] : bin
    if (isText(script)) return join(home, script)
  }
  return undefined
}

/** Where packages may be, nearest first: a part of a larger repository has them further up. */
const moduleFolders = (folder: string): readonly string[] => [
  join(folder, 'node_modules'),
  ...(dirname(folder) === folder ? [] : moduleFolders(dirname(folder))),
]

const programFolder = (modules: string): string => join(modules, '.bin')

/** The project's packages were built for the Node on the PATH. On Windows only an ".exe" starts without a shell. */
const personsNode = (): string =>
  findInDirs('node', pathFolders(process.env), process.platform, { PATHEXT: '.exe' }) ?? process.execPath
