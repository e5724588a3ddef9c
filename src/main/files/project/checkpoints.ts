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
  for (const nameOf of [(slot: string) => slot, markerOf, leftOf]) {
    const kept = nameOf(slotOf(folder, turnId, from))
    if (existsSync(kept)) renameSync(kept, nameOf(slotOf(folder, turnId, to)))
  }
}

/** Has what a turn kept of a file be another text. */
export const changeOriginal = (folder: string, turnId: string, path: string, text: string): void =>
  replaceFile(slotOf(folder, turnId, path), text)

/** A file of a turn, as undoing that leaves it. */
export type Restored = {
  /** The turn's name for it, */
  readonly path: string
  readonly existed: boolean
  /** and where it is by now, if that is elsewhere. */
  readonly place?: string
  /** What it holds then; nothing for what the turn found in it. */
  readonly text?: string | undefined
}

/**
 * Puts files back as they were before a turn, and gives the paths of those it could. When there are none, nothing
 * was undone, and the person is told so.
 */
export const restore = (folder: string, turnId: string, files: readonly Restored[]): readonly string[] =>
  files
    .filter(({ path, existed, place = path, text }) => {
      try {
        if (!isKept(folder, turnId, { path, existed })) return false
        if (text !== undefined) putBack(place, turnId, copy => writeFileSync(copy, text, { flush: true }))
        else if (existed) putBack(place, turnId, copy => copyFileSync(slotOf(folder, turnId, path), copy))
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

/**
 * Keeps what a turn leaves of a file, to tell its own change from later ones, and gives what stands for it. That is enough
 * for a file that the turn made: nothing of it stays without the turn.
 */
export const saveLeft = (
  folder: string,
  turnId: string,
  { path, existed }: TurnChanges['files'][number],
): string | undefined => {
  const left = contentMark(path)
  try {
    const text = existed && left !== undefined ? textIn(path) : undefined
    if (text !== undefined) writeFileSync(leftOf(slotOf(folder, turnId, path)), text)
  } catch (error) {
    // Undoing the turn then asks first, once others have changed the file.
    console.error(`Couldn't keep what a turn left of ${path}`, error)
  }
  return left
}

/** What a turn left of a file, as text; nothing where no whole copy was kept. */
export const leftText = (
  folder: string,
  turnId: string,
  { path, left }: TurnChanges['files'][number],
): string | undefined => {
  const copy = leftOf(slotOf(folder, turnId, path))
  return left !== undefined && contentMark(copy) === left ? textIn(copy) : undefined
}

/** Has what a turn left of a file be another text, and gives what stands for that. */
export const changeLeft = (folder: string, turnId: string, path: string, text: string): string => {
  replaceFile(leftOf(slotOf(folder, turnId, path)), text)
  return sha1(text)
}

/** Whether there still is what a turn kept of a file. */
export const isKept = (
  folder: string,
  turnId: string,
  { path, existed }: TurnChanges['files'][number],
): boolean => {
  const slot = slotOf(folder, turnId, path)
  return existsSync(existed ? slot : markerOf(slot))
}

/** What stands for a file's text, or for there being none; nothing for one that is too large to be kept. */
export const contentMark = (path: string): string | undefined => {
  try {
    const file = statSync(path, { throwIfNoEntry: false })
    if (!file?.isFile()) return NO_FILE
    return file.size > LARGEST_FILE ? undefined : sha1(readFileSync(path))
  } catch {
    return undefined // What can't be read isn't compared.
  }
}

/** The same for what a turn kept of a file. */
export const originalMark = (
  folder: string,
  turnId: string,
  { path, existed }: TurnChanges['files'][number],
): string | undefined => (existed ? contentMark(slotOf(folder, turnId, path)) : NO_FILE)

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

export const NO_FILE = 'none'

/** What stands for a content, as `contentMark` says of a file's. */
export const sha1 = (content: string | Buffer): string => createHash('sha1').update(content).digest('hex')

/** Where a turn keeps a file. */
const slotOf = (folder: string, turnId: string, path: string) => join(folder, turnId, sha1(path))

/** Stands in the place of a file that didn't exist. */
const markerOf = (slot: string) => `${slot}.absent`

/** Where it keeps what it left of that file. */
const leftOf = (slot: string) => `${slot}.left`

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
const putBack = (path: string, turnId: string, fill: (copy: string) => void) => {
  const { path: place, mode } = placeOf(path)
  const copy = `${place}.${turnId}.tmp`
  mkdirSync(dirname(place), { recursive: true })
  try {
    fill(copy)
    if (mode !== undefined) chmodSync(copy, mode)
    renameSync(copy, place)
  } catch (error) {
    rmSync(copy, { force: true })
    throw error
  }
}
