/**
 * The files that a project brings. Whoever made the folder chose what each name in it is: it may be a link to a
 * private key, to a device that never ends, or to a file that a write would ruin. So only regular files count,
 * and only those that really lie in the folder. A path is given from the folder, or whole.
 */
import type { Stats } from 'node:fs'
import { closeSync, constants, fstatSync, lstatSync, openSync, readSync, realpathSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { basename, dirname, join, relative, resolve, sep } from 'node:path'
import { isWithin } from './isWithin'
import { errorCode, replaceFile, replaceFileSoon } from './replaceFile'

/** In bytes: a larger file is refused, or with `first` its beginning is given. */
export type ReadLimit = number | { readonly first: number }

/** More than anyone writes by hand. */
export const ANY_TEXT = 10_000_000

/** The text of a file that the app does without: nothing when it is missing, refused or can't be read. */
export const textInFolder = (folder: string, path: string, limit: ReadLimit): string | undefined => {
  try {
    return decode(readInFolder(folder, path, limit))
  } catch {
    return undefined // Mostly there is none.
  }
}

export const textInFolderSoon = (
  folder: string,
  path: string,
  limit: ReadLimit,
): Promise<string | undefined> => readInFolderSoon(folder, path, limit).then(decode, () => undefined)

/** What a file holds. Throws `FileRefused`, or the system's error when it can't be read. */
export const readInFolder = (folder: string, path: string, limit: ReadLimit): Buffer => {
  const file = openSync(readablePlace(folder, path), READ)
  try {
    const content = roomFor(fstatSync(file), path, limit)
    return content.subarray(0, readSync(file, content))
  } finally {
    closeSync(file)
  }
}

export const readInFolderSoon = async (folder: string, path: string, limit: ReadLimit): Promise<Buffer> => {
  const file = await open(readablePlace(folder, path), READ)
  try {
    const content = roomFor(await file.stat(), path, limit)
    return content.subarray(0, (await file.read(content)).bytesRead)
  } finally {
    await file.close()
  }
}

/** Replaces a file at once, or makes it and its folders. Throws `FileRefused` where that would leave the folder. */
export const writeInFolder = (folder: string, path: string, content: string | Uint8Array): void =>
  replaceFile(writablePlace(folder, path), content)

export const writeInFolderSoon = async (
  folder: string,
  path: string,
  content: string | Uint8Array,
): Promise<void> => await replaceFileSoon(writablePlace(folder, path), content)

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

/** Should a link or a pipe take the file's place just now, the one isn't followed and the other not waited for. */
const READ = constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK

const readablePlace = (folder: string, path: string): string => {
  const place = placeInFolder(folder, path)
  const found = entryAt(place)
  if (!found?.isFile()) throw new FileRefused(path, found ? 'notFile' : 'missing')
  return place
}

const writablePlace = (folder: string, path: string): string => {
  const place = placeInFolder(folder, path)
  if (entryAt(place)?.isFile() === false) throw new FileRefused(path, 'notFile')
  return place
}

const roomFor = (found: Stats, path: string, limit: ReadLimit): Buffer => {
  if (!found.isFile()) throw new FileRefused(path, 'notFile')
  if (typeof limit !== 'number') return Buffer.alloc(Math.min(found.size, limit.first))
  if (found.size > limit) throw new FileRefused(path, 'tooLarge')
  return Buffer.alloc(found.size)
}

/** Follows links as far as the path exists. One that leads nowhere could lead anywhere later. */
const realPlace = (whole: string, path: string): string => {
  try {
    return realpathSync.native(whole)
  } catch (error) {
    if (!isAbsent(error) || dirname(whole) === whole) throw error
    if (entryAt(whole)) throw new FileRefused(path, 'outside')
    return join(realPlace(dirname(whole), path), basename(whole))
  }
}

const entryAt = (path: string): Stats | undefined => {
  try {
    return lstatSync(path)
  } catch (error) {
    if (isAbsent(error)) return undefined
    throw error
  }
}

const isAbsent = (error: unknown): boolean =>
  ['ENOENT', 'ENOTDIR', 'ELOOP'].includes(String(errorCode(error)))

const isInGit = (folder: string, path: string): boolean =>
  relative(folder, path).toLowerCase().split(sep).includes('.git')

/** The decoder also drops the mark that some editors put before the first character. */
const decode = (content: Buffer): string => new TextDecoder().decode(content)
