import type { CodeFile } from '../../shared/channels/files'
import { plainFileReader } from './inFolder'
import { listFiles } from './projectFiles'

const SCRIPT = /\.[cm]?[jt]sx?$/
const MADE_BY_PROGRAMS = /(?:^|\/)(?:dist|build|out|vendor)\/|\.min\.js$/

/** Longer ones, in characters, are mostly bundles. */
const LONGEST = 400_000

/**
 * A project's scripts with their text, so that the editor knows what they export. A large project gives those that
 * come first: so many files, and so many characters in all.
 */
export const codeFiles = async (
  folder: string,
  mostFiles = 1500,
  mostText = 12 * 1024 * 1024,
): Promise<readonly CodeFile[]> => {
  const scripts = (await listFiles(folder)).filter(path => SCRIPT.test(path) && !MADE_BY_PROGRAMS.test(path))
  // A character takes up to three bytes for each unit of its length.
  const read = plainFileReader(folder, 3 * LONGEST)
  const files: CodeFile[] = []
  let total = 0
  for (const path of scripts.slice(0, mostFiles)) {
    // One that is gone, is a link or is too large has nothing to offer.
    const text = await read(path).then(String, () => undefined)
    if (text === undefined || text.length > LONGEST) continue
    total += text.length
    if (total > mostText) break
    files.push({ path, text })
  }
  return files
}
