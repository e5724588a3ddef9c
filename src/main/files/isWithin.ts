import { isAbsolute, relative, sep } from 'node:path'

/** Whether a path is a folder itself or leads into it. The text decides: links are not followed. */
export const isWithin = (folder: string, path: string): boolean => {
  const way = relative(folder, path)
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way)
}

/** The way from a folder to a path that leads into it, with forward slashes. */
export const pathWithin = (folder: string, path: string): string | undefined =>
  isWithin(folder, path) ? relative(folder, path).split(sep).join('/') : undefined
