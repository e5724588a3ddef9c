import { chmod, mkdtemp, rename, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { markAsDownloaded } from '../../shell/open'
import { fileName } from './fileIndex'

/**
 * A copy for another program, in a private folder, which nothing can run unchecked. Nobody can save into it either: that
 * would only change the copy. It stays for the program that has it, until the system clears its temporary folder.
 */
export const copyToOpen = async (
  write: (target: string) => Promise<{ readonly name: string }>,
): Promise<string> => {
  const folder = await mkdtemp(join(tmpdir(), 'doc-file-'))
  try {
    const target = join(folder, 'download')
    const { name } = await write(target)
    const copy = join(folder, fileName(name))
    await rename(target, copy)
    await chmod(copy, 0o644)
    await markAsDownloaded(copy)
    await chmod(copy, 0o444)
    return copy
  } catch (error) {
    await rm(folder, { recursive: true, force: true })
    throw error
  }
}
