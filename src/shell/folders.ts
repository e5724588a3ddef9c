/** The folders this operating system gives an app. */
import { existsSync, readFileSync } from 'node:fs'
import { homedir, userInfo } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { PRODUCT_ID, PRODUCT_NAME } from '../shared/app/brand'
import { switchValue } from './commandLine'

const { platform, env } = process

export const homeFolder = (): string => homedir()

/** Where a name or a path leads that the person typed in a folder. */
export const typedPath = (folder: string, typed: string): string =>
  resolve(folder, typed.replace(/^~(?=$|[/\\])/, homeFolder))

let login: string | undefined

/** The name by which the system knows the person. */
export const loginName = (): string => {
  try {
    login ??= userInfo().username
  } catch {
    login = basename(homedir()) // In a container the user may have no entry.
  }
  return login
}

/** Whether "Notes" and "notes" are the same file here. */
export const ignoresCase = platform === 'darwin' || platform === 'win32'

/** Where apps keep a person's data; each has a folder of its own in it. */
export const applicationDataFolder = (): string => {
  if (platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  if (platform === 'win32') return env.APPDATA || join(homedir(), 'AppData', 'Roaming')
  return env.XDG_CONFIG_HOME || join(homedir(), '.config')
}

const movedUserData = switchValue('--user-data-dir')

/** The user-data folder asked for on the command line, if any. Most shells leave the "~" behind a "=" to us. */
export const givenUserDataFolder = (): string | undefined =>
  movedUserData && typedPath(process.cwd(), movedUserData)

let userData = givenUserDataFolder() ?? join(applicationDataFolder(), PRODUCT_ID)

/** Everything the app keeps on this computer beside the projects themselves. */
export const userDataFolder = (): string => userData

/** For this run only: start-up goes on with the former folder when it couldn't be renamed. */
export const setUserDataFolder = (folder: string): void => {
  userData = folder
}

export const documentsFolder = (): string => personalFolder('Documents', 'DOCUMENTS')

/** The home folder where there is none: a dialog can't begin in a folder that isn't there. */
export const downloadsFolder = (): string => {
  const folder = personalFolder('Downloads', 'DOWNLOAD')
  return existsSync(folder) ? folder : homedir()
}

export const logFolder = (): string => {
  if (platform === 'darwin') return join(homedir(), 'Library', 'Logs', PRODUCT_NAME)
  if (platform === 'win32') return join(env.LOCALAPPDATA || applicationDataFolder(), PRODUCT_ID, 'logs')
  return join(env.XDG_STATE_HOME || join(homedir(), '.local', 'state'), PRODUCT_ID, 'logs')
}

/** The app's own folder: the one that holds its package.json. */
export const appFolder = (): string => {
  let folder = dirname(fileURLToPath(import.meta.url))
  while (!existsSync(join(folder, 'package.json')) && dirname(folder) !== folder) folder = dirname(folder)
  return folder
}

/** Where files that ship with the app lie. */
export const resourcesFolder = (): string => appFolder()

const personalFolder = (usualName: string, xdgName: string): string => {
  const named = platform === 'linux' ? xdgFolder(xdgName) : undefined
  return named && resolve(named) !== homedir() ? named : join(homedir(), usualName)
}

/** Desktops on Linux name the folder in the person's own language, in a small shell-like file. */
const xdgFolder = (name: string): string | undefined => {
  try {
    const config = env.XDG_CONFIG_HOME || join(homedir(), '.config')
    const line = new RegExp(`^XDG_${name}_DIR="(.*)"$`, 'm').exec(
      readFileSync(join(config, 'user-dirs.dirs'), 'utf8'),
    )
    return line?.[1]?.replace(/^\$HOME/, homedir())
  } catch {
    return undefined // Not every desktop has the file.
  }
}
