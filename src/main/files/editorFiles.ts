/** The files of a project as its code editor reads and saves them. */
import { randomUUID } from 'node:crypto'
import type { Stats } from 'node:fs'
import { mkdirSync, renameSync } from 'node:fs'
import { chmod, rm, stat, writeFile } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { PRODUCT_ID } from '../../shared/app/brand'
import type { EditorFile } from '../../shared/channels/files'
import { CHANGED_ON_DISK, LARGEST_EDITED } from '../../shared/code/editorFiles'
import { homeFolder } from '../../shell/folders'
import { worktreesFolder } from './dataDir'
import { FileRefused, readInFolderSoon } from './inFolder'
import { isWithin, pathWithin } from './isWithin'
import { entryAt, placeInFolder } from './placeInFolder'
import { isInPlace } from './projectPlace'
import { errorCode, patiently } from './replaceFile'

export const readEditorFile = async (folder: string, file: string): Promise<EditorFile> => {
  const place = inside(folder, file)
  const found = regular(place, file)
  if (!found) throw new Error("That file doesn't exist.")
  const whole = fullPath(folder, file)
  const read = { path: pathWithin(folder, whole) ?? whole, content: '', mtime: found.mtimeMs }
  if (found.size > LARGEST_EDITED) return { ...read, tooLarge: true }
  const content = textOf(await readInFolderSoon(dirname(place), place, LARGEST_EDITED))
  return content === undefined ? { ...read, binary: true } : { ...read, content }
}

/**
 * Saves a file whole or not at all, and gives the time it was changed at. It keeps its mode, and a link to it stays a
 * link. With the time at which it was read, a file that somebody else has changed since is left alone.
 */
export const writeEditorFile = async (
  folder: string,
  file: string,
  content: string,
  readAt?: number,
): Promise<number> => {
  const place = inside(folder, file)
  const before = savable(place, file, readAt)
  const copy = join(dirname(place), `.${PRODUCT_ID}-${randomUUID()}.tmp`)
  try {
    // A card's checkout that is gone has landed, and a project's folder was moved: nobody would find the file there.
    if (!isWithin(worktreesFolder(), place)) {
      if (!isInPlace(folder)) throw Object.assign(new Error('Its folder is gone.'), { code: 'ENOENT' })
      mkdirSync(dirname(place), { recursive: true })
    }
    await writeFile(copy, content, { flag: 'wx', flush: true })
    if (before) await chmod(copy, before.mode)
    const { mtimeMs } = await stat(copy)
    savable(place, file, readAt) // Writing took a moment.
    patiently(() => renameSync(copy, place))
    return mtimeMs
  } catch (error) {
    await rm(copy, { force: true })
    throw plain(error, file)
  }
}

/** For each path, whether it is a file of the project. */
export const existingFiles = (folder: string, files: readonly string[]): readonly boolean[] =>
  files.map(file => {
    try {
      return entryAt(inside(folder, file))?.isFile() ?? false
    } catch {
      return false // It leads out of the project, or nobody may look.
    }
  })

const fullPath = (folder: string, file: string): string =>
  resolve(folder, file.startsWith('~/') ? join(homeFolder(), file.slice(2)) : file)

/** Where a file really lies: in the project, or in a card's checkout, which is one of its project. */
const inside = (folder: string, file: string): string => {
  const path = fullPath(folder, file)
  for (const root of [folder, worktreesFolder()]) {
    try {
      return placeInFolder(root, path)
    } catch (error) {
      if (!(error instanceof FileRefused)) throw error
    }
  }
  throw new Error("That file isn't inside this project.")
}

/** What is known of a file, or nothing when there is none. */
const regular = (place: string, file: string): Stats | undefined => {
  const found = entryAt(place)
  if (found?.isDirectory()) throw new Error("That's a folder.")
  if (found?.isFile() === false) throw new FileRefused(file, 'notFile')
  return found
}

const savable = (place: string, file: string, readAt: number | undefined): Stats | undefined => {
  const found = regular(place, file)
  if (!found) return undefined
  if (readAt !== undefined && Math.abs(found.mtimeMs - readAt) > 1) throw new Error(CHANGED_ON_DISK)
  // The system's administrator may write to it all the same, but whoever made it so meant something by it.
  if (!(found.mode & 0o222)) throw new Error(`${basename(file)} is read-only, so it wasn't saved.`)
  return found
}

/** Bytes that aren't text would come back changed, so a file that has any isn't edited. */
const textOf = (bytes: Buffer): string | undefined => {
  if (bytes.subarray(0, 8192).includes(0)) return undefined
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    return undefined
  }
}

const REASONS: ReadonlyMap<unknown, string> = new Map([
  ['ENOENT', 'its folder is gone'],
  ['ENOSPC', 'the disk is full'],
  ['EACCES', "you aren't allowed to change it"],
  ['EPERM', "you aren't allowed to change it"],
  ['EROFS', 'its disk is read-only'],
])

const plain = (error: unknown, file: string): unknown => {
  const reason = REASONS.get(errorCode(error))
  return reason ? new Error(`${basename(file)} wasn't saved: ${reason}.`) : error
}
