/**
 * The files that a project brings. Whoever made the folder chose what each name in it is: it may be a link to a
 * private key, to a device that never ends, or to a file that a write would ruin. So only regular files count,
 * and only those that really lie in the folder. A path is given from the folder, or whole.
 */
import type { Stats } from 'node:fs'
import { closeSync, constants, fstatSync, lstatSync, openSync, readSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { entryAt, FileRefused, placeInFolder } from './placeInFolder'
import { replaceFile, replaceFileSoon } from './replaceFile'

export { FileRefused, placeInFolder }

/** In bytes: a larger file is refused, or with `first` its beginning is given. */
type ReadLimit = number | { readonly first: number }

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

/**
 * For reading thousands of files in one go: it asks only once where each of their folders really lies. A link counts
 * as no file, wherever it leads.
 */
export const plainFileReader = (folder: string, most: number): ((path: string) => Promise<Buffer>) => {
  const places = new Map<string, string>()
  return async path => {
    const parent = dirname(path)
    const within = places.get(parent) ?? placeInFolder(folder, parent)
    places.set(parent, within)
    const place = join(within, basename(path))
    const content = roomFor(lstatSync(place), path, most)
    const file = await open(place, READ)
    try {
      return content.subarray(0, (await file.read(content)).bytesRead)
    } finally {
      await file.close()
    }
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

/** The decoder also drops the mark that some editors put before the first character. */
const decode = (content: Buffer): string => new TextDecoder().decode(content)
