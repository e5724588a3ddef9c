/**
 * Copies of files as they were before an agent's turn changed them, so that the turn can be undone. Each turn has
 * a folder of its own, and in it each file a slot: the copy, or a marker that there was no file. Beside it lies the text
 * that the turn left.
 */
import { isUtf8 } from 'node:buffer'
import { createHash } from 'node:crypto'
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import type { TurnChanges } from '../../../shared/chat/work'
import { placeOf, replaceFile } from '../replaceFile'

/**
 * Keeps a file before a turn first edits it. Gives whether the file existed, or nothing when it can't be kept. The
 * turn remembers that answer too: a copy made at a later edit would hold the turn's own work.
 */
export const saveOriginal = (folder: string, turnId: string, path: string): boolean | undefined =>
  keep(slotOf(folder, turnId, path), path, copy => {
    const file = statSync(path, { throwIfNoEntry: false })
    if (!file) return false
    if (!file.isFile() || file.size > LARGEST_FILE) return undefined
    copyFileSync(path, copy)
    return true
  })

/**
 * Keeps a file that a turn has edited already: its whole text before that, or none when it didn't exist. What was
 * kept before the edit stands. Answers as `saveOriginal` does.
 */
export const saveOriginalContent = (
  folder: string,
  turnId: string,
  path: string,
  text: string | undefined,
): boolean | undefined =>
  keep(slotOf(folder, turnId, path), path, copy => {
    if (text === undefined) return false
    writeFileSync(copy, text)
    return true
  })

/** What a turn kept of a file stays with it when the file has another path. */
export const moveKept = (folder: string, turnId: string, from: string, to: string): void => {
  for (const nameOf of [(slot: string) => slot, markerOf, modifiedOf]) {
    const kept = nameOf(slotOf(folder, turnId, from))
    if (existsSync(kept)) renameSync(kept, nameOf(slotOf(folder, turnId, to)))
  }
}

/** Has what a turn kept of a file be another text. */
export const changeOriginal = (folder: string, turnId: string, path: string, text: string): void =>
  replaceFile(slotOf(folder, turnId, path), text)

/**
 * Puts files back as they were before a turn, and gives the paths of those it could. When there are none, nothing
 * was undone, and the person is told so.
 */
export const restore = (folder: string, turnId: string, files: TurnChanges['files']): readonly string[] =>
  files
    .filter(({ path, existed }) => {
      try {
        if (!isKept(folder, turnId, { path, existed })) return false
        if (existed) copyBack(slotOf(folder, turnId, path), path, turnId)
        else rmSync(path, { force: true })
        return true
      } catch (error) {
        console.error(`Couldn't put ${path} back`, error)
        return false
      }
    })
    .map(({ path }) => path)

/** What a turn kept of a file, as text: empty for one that didn't exist, and nothing where that isn't known. */
export const originalText = (
  folder: string,
  turnId: string,
  { path, existed }: TurnChanges['files'][number],
): string | undefined => {
  if (!isKept(folder, turnId, { path, existed })) return undefined
  return existed ? textIn(slotOf(folder, turnId, path)) : ''
}

/** A file's text; nothing for what is no text, can't be read or is too large to be kept. */
export const textIn = (path: string): string | undefined => {
  try {
    if (statSync(path).size > LARGEST_FILE) return undefined
    const content = readFileSync(path)
    return isUtf8(content) && !content.includes(0) ? content.toString() : undefined
  } catch {
    return undefined
  }
}

/** Keeps what a turn leaves of a file, to show what it changed. What it made is kept nowhere else. */
export const saveModified = (
  folder: string,
  turnId: string,
  { path, existed }: TurnChanges['files'][number],
): void => {
  const text = existed ? textIn(path) : undefined
  if (text === undefined) return
  try {
    replaceFile(modifiedOf(slotOf(folder, turnId, path)), text)
  } catch (error) {
    console.error(`Couldn't keep what a turn left of ${path}`, error)
  }
}

/** What a turn left of a file, as text; nothing where no copy was kept. */
export const modifiedText = (folder: string, turnId: string, path: string): string | undefined =>
  textIn(modifiedOf(slotOf(folder, turnId, path)))

/** Whether there still is what a turn kept of a file. */
export const isKept = (
  folder: string,
  turnId: string,
  { path, existed }: TurnChanges['files'][number],
): boolean => {
  const slot = slotOf(folder, turnId, path)
  return existsSync(existed ? slot : markerOf(slot))
}

/** Drops what a turn kept of a file that still is as it was. Gives whether it did. */
export const dropIfUnchanged = (folder: string, turnId: string, path: string): boolean => {
  const slot = slotOf(folder, turnId, path)
  try {
    const kept = statSync(slot, { throwIfNoEntry: false })
    const file = statSync(path, { throwIfNoEntry: false })
    const isSame = kept
      ? kept.size === file?.size && readFileSync(slot).equals(readFileSync(path))
      : !file && existsSync(markerOf(slot))
    if (isSame) rmSync(kept ? slot : markerOf(slot))
    return isSame
  } catch {
    return false // It then counts as changed, and undoing that does no harm.
  }
}

/** Removes what was kept for all other turns. The turns to keep are the recorded ones and those that still run. */
export const prune = (folder: string, turnIds: ReadonlySet<string>): void => {
  if (!existsSync(folder)) return
  for (const turnId of readdirSync(folder).filter(name => !turnIds.has(name))) {
    try {
      rmSync(join(folder, turnId), { recursive: true })
    } catch (error) {
      // The next turn that ends tries again.
      console.error(`Couldn't remove the copies of turn ${turnId}`, error)
    }
  }
}

/** The largest file that is kept, in bytes. */
export const LARGEST_FILE = 5 * 1024 ** 2

const sha1 = (text: string): string => createHash('sha1').update(text).digest('hex')

/** Where a turn keeps a file. */
const slotOf = (folder: string, turnId: string, path: string) => join(folder, turnId, sha1(path))

/** Stands in the place of a file that didn't exist. */
const markerOf = (slot: string) => `${slot}.absent`

/** Where it keeps what it left of that file. */
const modifiedOf = (slot: string) => `${slot}.left`

const keep = (
  slot: string,
  path: string,
  copyTo: (copy: string) => boolean | undefined,
): boolean | undefined => {
  if (existsSync(slot)) return true
  if (existsSync(markerOf(slot))) return false
  // Half a copy, as a full disk leaves it, must never be put back.
  const copy = `${slot}.tmp`
  try {
    mkdirSync(dirname(slot), { recursive: true })
    const existed = copyTo(copy)
    if (existed) renameSync(copy, slot)
    if (existed === false) writeFileSync(markerOf(slot), '')
    return existed
  } catch (error) {
    console.error(`Couldn't keep a copy for undo of ${path}`, error)
    return undefined
  }
}

/**
 * Puts a file back, whole or not at all. One that is still there keeps its mode. `replaceFile` is for what the app knows
 * already: a note or an agent that came back through it wouldn't be read again, and the next save would undo the undo.
 */
const copyBack = (from: string, path: string, turnId: string) => {
  const { path: place, mode } = placeOf(path)
  const copy = `${place}.${turnId}.tmp`
  mkdirSync(dirname(place), { recursive: true })
  try {
    copyFileSync(from, copy)
    if (mode !== undefined) chmodSync(copy, mode)
    renameSync(copy, place)
  } catch (error) {
    rmSync(copy, { force: true })
    throw error
  }
}
