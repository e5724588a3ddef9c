import { realpathSync } from 'node:fs'
import { isAbsolute, relative, sep } from 'node:path'

/** Whether a path is a folder itself or leads into it. The text decides: links are not followed. */
export const isWithin = (folder: string, path: string): boolean => {
  const way = relative(folder, path)
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}

/** The way from a folder to a path that leads into it, with forward slashes. */
export const pathWithin = (folder: string, path: string): string | undefined =>
  isWithin(folder, path) ? relative(folder, path).split(sep).join('/') : undefined

/** A path without links, in the spelling that is on the disk, or nothing when it leads nowhere. */
export const realPath = (path: string): string | undefined => {
  try {
    return realpathSync.native(path)
  } catch {
    return undefined
  }
}
