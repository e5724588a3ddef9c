import { readdir } from 'node:fs/promises'
import { join } from 'node:path'

type Limits = {
  /** Whether a file or folder of that name is left out. */
  readonly isSkipped?: (name: string, entry: { readonly path: string; readonly isFolder: boolean }) => boolean
  readonly most?: number
}

/** The files in a folder and below, as paths within it with forward slashes. Links are not followed. */
export const walkFiles = async (
  folder: string,
  { isSkipped, most = Infinity }: Limits = {},
): Promise<readonly string[]> => {
  const files: string[] = []
  const walk = async (within: string): Promise<void> => {
    // A folder that can't be read has nothing to offer.
    const entries = await readdir(join(folder, within), { withFileTypes: true }).catch(() => [])
    for (const entry of entries) {
      if (files.length >= most) return
      const path = within ? `${within}/${entry.name}` : entry.name
      if (isSkipped?.(entry.name, { path, isFolder: entry.isDirectory() })) continue
      if (entry.isFile()) files.push(path)
      else if (entry.isDirectory()) await walk(path)
    }
  }
  await walk('')
  return files
}
