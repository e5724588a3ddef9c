/** Where the names in a folder really lead. */
import type { Stats } from 'node:fs'
import { lstatSync, realpathSync } from 'node:fs'
import { basename, dirname, join, relative, resolve, sep } from 'node:path'
import { DATA_FOLDER } from '../../shared/app/brand'
import { isWithin } from './isWithin'
import { isInPlace } from './projectPlace'

/**
 * Where a file or folder really lies, or would lie if it were made. Throws `FileRefused` when that is outside the
 * folder. A link into git's own files counts as leading out: they hold sign-ins, and commands that git runs.
 */
export const placeInFolder = (folder: string, path: string): string => {
  const root = realPlace(resolve(folder), path)
  const place = realPlace(resolve(folder, path), path)
  const intoGit = isInGit(root, place) && !isInGit(folder, resolve(folder, path))
  if (!isWithin(root, place) || intoGit) throw new FileRefused(path, 'outside')
  return place
}

const REFUSALS = {
  missing: "doesn't exist",
  outside: 'leads out of its folder',
  notFile: "isn't a regular file",
  tooLarge: 'is too large',
} as const

/** Its message is a sentence for the person; `reason` is for callers that have sentences of their own. */
export class FileRefused extends Error {
  readonly reason: keyof typeof REFUSALS

  constructor(path: string, reason: keyof typeof REFUSALS) {
    super(`${path} ${REFUSALS[reason]}.`)
    this.reason = reason
  }
}

/**
 * Throws `FileRefused` for a file in a project's data folder that leads out of the project. The data folder itself
 * may be a link, for those who keep it elsewhere. Other files pass, the cards' checkouts among them.
 */
export const keepInProject = (file: string): void => {
  const [, project, within] = IN_DATA_FOLDER.exec(file) ?? []
  if (project === undefined || within === undefined) return
  try {
    placeInFolder(join(project, DATA_FOLDER), within)
  } catch {
    placeInFolder(project, join(DATA_FOLDER, within))
  }
}

/**
 * Throws for a file of a project whose folder was moved or deleted: with it, that would seem to be back, without all else
 * that was in it.
 */
export const needProject = (file: string): void => {
  const [, project] = IN_DATA_FOLDER.exec(file) ?? []
  // Places are known by paths without a slash at their end.
  if (project === undefined || isInPlace(resolve(project))) return
  throw Object.assign(new Error("The project's folder is gone."), { code: 'ENOENT' })
}

const IN_DATA_FOLDER = new RegExp(`^(.*[\\\\/])\\${DATA_FOLDER}[\\\\/](?!worktrees[\\\\/])(.+)$`, 's')

/** Follows links as far as the path exists. One that leads nowhere could lead anywhere later. */
const realPlace = (whole: string, path: string): string => {
  try {
    return realpathSync.native(whole)
  } catch (error) {
    if (!isAbsent(error) || dirname(whole) === whole) throw error
    // Whatever else is there has come meanwhile, and lies where it stands.
    if (entryAt(whole)?.isSymbolicLink()) throw new FileRefused(path, 'outside')
    return join(realPlace(dirname(whole), path), basename(whole))
  }
}

export const entryAt = (path: string): Stats | undefined => {
  try {
    return lstatSync(path)
  } catch (error) {
    if (isAbsent(error)) return undefined
    throw error
  }
}

const isAbsent = (error: unknown): boolean =>
  error instanceof Error && 'code' in error && ['ENOENT', 'ENOTDIR', 'ELOOP'].includes(String(error.code))

const isInGit = (folder: string, path: string): boolean =>
  relative(folder, path).toLowerCase().split(sep).includes('.git')
