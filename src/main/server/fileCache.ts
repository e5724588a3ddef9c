/** Copies of team files that this computer sent or fetched before, each named by its SHA-256, for all teams. */
import { constants } from 'node:fs'
import { copyFile, readdir, rm, stat, utimes } from 'node:fs/promises'
import { join } from 'node:path'
import { copyHashed } from '../documents/documentFiles'
import { dataDir } from '../files/dataDir'
import { replaceWhole } from '../files/replaceWhole'

/** What all copies may take together, in bytes. */
const CACHE_BYTES = 2 * 1024 ** 3

const SHA256 = /^[\da-f]{64}$/

const folder = (): string => join(dataDir(), 'file-cache')

/** Puts the file with that content where it is wanted, if there is a copy. */
export const fromCache = async (sha256: string, target: string): Promise<boolean> => {
  if (!SHA256.test(sha256)) return false
  const copy = join(folder(), sha256)
  try {
    await replaceWhole(target, part => copyFile(copy, part, constants.COPYFILE_FICLONE))
    await utimes(copy, new Date(), new Date())
    return true
  } catch {
    return false // The caller fetches the file.
  }
}

/** Keeps a copy of a file, if it still has that content. Without one the file is only fetched again. */
export const toCache = async (sha256: string, path: string, bound = CACHE_BYTES): Promise<void> => {
  if (!SHA256.test(sha256)) return
  try {
    await replaceWhole(join(folder(), sha256), async part => {
      if ((await copyHashed(path, part)) !== sha256) throw new Error('The file has changed.')
    })
    await prune(bound)
  } catch {
    // The cache only saves time.
  }
}

/** Deletes the copies that were used the longest time ago, until the others are within the bound. */
export const prune = async (bound = CACHE_BYTES): Promise<void> => {
  const names = (await readdir(folder())).filter(name => SHA256.test(name))
  const copies = await Promise.all(
    names.map(async name => {
      const path = join(folder(), name)
      const { size, mtimeMs } = await stat(path)
      return { path, size, mtimeMs }
    }),
  )
  let total = 0
  for (const { path, size } of copies.toSorted((a, b) => b.mtimeMs - a.mtimeMs)) {
    total += size
    if (total > bound) await rm(path, { force: true })
  }
}
