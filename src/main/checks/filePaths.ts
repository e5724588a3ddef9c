/** Files as the checks name them: within the project's folder, with forward slashes. */
import { realpath, stat } from 'node:fs/promises'
import { relative, resolve, sep } from 'node:path'
import { isWithin } from '../files/isWithin'

export const isTestFile = (path: string): boolean => /\.(?:test|spec)\.[cm]?[jt]sx?$/.test(path)

/** Code, styles or markup that is no test. */
export const isSourceFile = (path: string): boolean =>
  /\.(?:[cm]?[jt]sx?|s?css|html|vue|svelte)$/.test(path) && !isTestFile(path)

export const relativePath = (folder: string, path: string): string =>
  relative(folder, resolve(folder, path)).replaceAll(sep, '/')

/** A path as a program's argument: so it can't be taken for an option. */
export const asArgument = (path: string): string => `./${path}`

type SiftedFiles = {
  readonly files: readonly string[]
  /** The names that are no file of the folder, as they were given. */
  readonly omitted: readonly string[]
}

/** Tells the files that exist inside a folder from other names. The folder's own path must be free of links. */
export const siftFiles = async (folder: string, names: readonly string[]): Promise<SiftedFiles> => {
  const found = await Promise.all(names.map(name => fileInside(folder, name)))
  return {
    files: [...new Set(found.filter(file => file !== undefined))],
    omitted: names.filter((_, at) => found[at] === undefined),
  }
}

const fileInside = async (folder: string, name: string): Promise<string | undefined> => {
  try {
    const path = await realpath(resolve(folder, name))
    return isWithin(folder, path) && (await stat(path)).isFile() ? relativePath(folder, path) : undefined
  } catch {
    return undefined // There is nothing of that name.
  }
}
