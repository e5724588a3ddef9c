/** A project's files as the window reads them, one at a time. */
import { resolve } from 'node:path'
import type { EditorFile } from '../../shared/channels/files'
import { homeFolder } from '../../shell/folders'
import { worktreesFolder } from './dataDir'
import { entryAt, placeInFolder } from './placeInFolder'
import { readInFolderSoon } from './inFolder'
import { pathWithin } from './isWithin'

/** In bytes. */
const LARGEST = 2 * 1024 * 1024

/** Text has no zero byte, and most other files have one near their beginning. */
const PROBED = 8192

/** A file of the project, or of a card's checkout. Its path is given from the project's folder, or whole. */
export const readEditorFile = async (folder: string, path: string): Promise<EditorFile> => {
  const whole = resolve(folder, path.replace(/^~(?=\/)/, homeFolder()))
  const root = [folder, worktreesFolder()].find(root => liesIn(root, whole))
  if (root === undefined) throw new Error("That file isn't inside this project.")
  const found = entryAt(placeInFolder(root, whole))
  if (!found) throw new Error("That file doesn't exist.")
  if (found.isDirectory()) throw new Error("That's a folder.")

  const file = { path: pathWithin(folder, whole) ?? whole, content: '', mtime: found.mtimeMs }
  if (found.size > LARGEST) return { ...file, tooLarge: true }
  const content = await readInFolderSoon(root, whole, LARGEST)
  if (content.subarray(0, PROBED).includes(0)) return { ...file, binary: true }
  return { ...file, content: content.toString() }
}

/** Wherever the links on its way lead. */
const liesIn = (folder: string, path: string): boolean => {
  try {
    placeInFolder(folder, path)
    return true
  } catch {
    return false
  }
}
