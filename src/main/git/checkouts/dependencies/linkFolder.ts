import { mkdir, readdir, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { realPath } from '../../../files/isWithin'
import type { OwnCode } from './ownCode'

type Linked = {
  readonly ownCode: OwnCode
  /** Whether an entry is linked to; all are unless it says no. */
  readonly takes?: (name: string) => boolean
  /** Whether a folder in there gets links to what it holds, rather than one to itself: something may be installed into it. */
  readonly opens: (name: string, level: number) => boolean
}

/** Makes a folder of links to what another one holds. What leads to the repository's own code leads to the checkout's. */
export const linkFolder = async (from: string, to: string, how: Linked, level = 1): Promise<void> => {
  const { ownCode, takes = () => true, opens } = how
  const [entries] = await Promise.all([
    readdir(from, { withFileTypes: true }),
    mkdir(to, { recursive: true }),
  ])
  await Promise.all(
    entries
      .filter(({ name }) => takes(name))
      .map(entry => {
        const [source, link] = [join(from, entry.name), join(to, entry.name)]
        if (entry.isDirectory() && opens(entry.name, level)) return linkFolder(source, link, how, level + 1)
        const target = entry.isSymbolicLink() ? realPath(source) : undefined
        return symlink((target && ownCode(target)) ?? source, link)
      }),
  )
}
