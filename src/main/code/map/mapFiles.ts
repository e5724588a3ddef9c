/** The map and its cache in the data folder. A cloned project may bring a link under either name: that is no file. */
import { lstatSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { textInFolder, writeInFolderSoon } from '../../files/inFolder'

export const MAP_FILE = 'codemap.md'
export const CACHE_FILE = 'codemap.cache.json'

type Name = typeof MAP_FILE | typeof CACHE_FILE

const MOST_BYTES = { [MAP_FILE]: 4 * 2 ** 20, [CACHE_FILE]: 256 * 2 ** 20 }

export const readMapFile = (dataDir: string, name: Name): string | undefined =>
  isLink(dataDir, name) ? undefined : textInFolder(dataDir, name, MOST_BYTES[name])

export const writeMapFile = async (dataDir: string, name: Name, text: string): Promise<void> => {
  if (isLink(dataDir, name)) rmSync(join(dataDir, name))
  await writeInFolderSoon(dataDir, name, text)
}

const isLink = (dataDir: string, name: Name): boolean => {
  try {
    return lstatSync(join(dataDir, name)).isSymbolicLink()
  } catch {
    return false // Nothing is there.
  }
}
