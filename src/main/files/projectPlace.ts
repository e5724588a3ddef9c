/**
 * Where projects' folders are. A path alone doesn't say: a folder that is renamed leaves its name to others, and what is
 * written there then would tear the project in two.
 */
import { existsSync, readdirSync, statSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import type { Timestamp } from '../../shared/basics/timestamp'

/**
 * Tells a folder from all others on its disk, also after it was renamed or moved there. Nothing where the disk doesn't say
 * when a folder was made: a new one may get the number of one that was deleted.
 */
export const folderMark = (folder: string): string | undefined => {
  try {
    const { ino, birthtimeNs } = statSync(folder, { bigint: true })
    return birthtimeNs ? `${ino} ${birthtimeNs}` : undefined
  } catch {
    return undefined
  }
}

/** A project's folder, as it was when the project was opened there. */
type Place = {
  mark: string | undefined
  /** Whether another folder that lies there now holds the project's work. */
  readonly isOwn: () => boolean
  /** When it was looked for last, and when something had changed beside it then. */
  sought?: { readonly at: Timestamp; readonly changed: Timestamp }
}

/** Those of the open projects, by their paths. */
const places = new Map<string, Place>()

/** A project is open in a folder from now on. Gives the function that ends that. */
export const holdPlace = (folder: string, isOwn: () => boolean = () => false): (() => void) => {
  const place: Place = { mark: folderMark(folder), isOwn }
  places.set(folder, place)
  return () => {
    if (places.get(folder) === place) places.delete(folder)
  }
}

/**
 * Whether a project's folder is there, and isn't another one of its name. One that a clone, a backup or a drive has brought
 * back has the project's cards.
 */
export const isInPlace = (folder: string): boolean => {
  const place = places.get(folder)
  const mark = place && folderMark(folder)
  if (!place || mark === undefined) return existsSync(folder)
  if (place.mark === undefined || mark === place.mark) {
    place.mark = mark // The drive that it is on may only just have come.
    return true
  }
  if (renamedFrom(folder, place.mark) !== undefined || !place.isOwn()) return false
  place.mark = mark
  return true
}

/**
 * Where the folder of an open project lies now, after it was renamed. It may be asked again and again: nothing is looked
 * through until something has changed there.
 */
export const soughtPlace = (folder: string): string | undefined => {
  const place = places.get(folder)
  const changed = statSync(dirname(firstGone(folder)), { throwIfNoEntry: false })?.mtimeMs
  if (!place || changed === undefined) return undefined
  const { sought } = place
  // Some disks count only whole seconds.
  if (sought?.changed === changed && sought.at > changed + COARSE_MS) return undefined
  place.sought = { at: Date.now(), changed }
  return renamedFrom(folder, place.mark)
}

const COARSE_MS = 2000

/** The folder that had this path and mark, where it was renamed, or one above it. */
const renamedFrom = (folder: string, mark: string | undefined): string | undefined =>
  mark === undefined ? undefined : (foldersIn(dirname(folder)).get(mark) ?? renamedAbove(folder, mark))

/** The same where a folder above it is gone. */
export const renamedAbove = (folder: string, mark: string): string | undefined => {
  const gone = firstGone(folder)
  if (gone === folder) return undefined
  const way = relative(gone, folder)
  const beside = [...foldersIn(dirname(gone)).values()]
  return beside.map(other => join(other, way)).find(path => folderMark(path) === mark)
}

/** The folder itself, or the highest one above it that is gone: what it lay in is there still. */
const firstGone = (folder: string): string => {
  const above = dirname(folder)
  return above === folder || existsSync(above) ? folder : firstGone(above)
}

/** All folders that lie in a place, by their marks. */
export const foldersIn = (place: string): ReadonlyMap<string, string> => {
  try {
    const entries = readdirSync(place, { withFileTypes: true })
    // A link has the mark of the folder that it leads to, which counts where both are here.
    const links = entries.filter(entry => entry.isSymbolicLink())
    const folders = entries.filter(entry => entry.isDirectory())
    const marked = [...links, ...folders].flatMap(({ name }) => {
      const path = join(place, name)
      const mark = folderMark(path)
      return mark === undefined ? [] : [[mark, path] as const]
    })
    return new Map(marked)
  } catch {
    return new Map() // It is gone as well, is no folder any more, or may not be read.
  }
}
