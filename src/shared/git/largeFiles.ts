/** What is too large for a history that begins with all that a folder holds. */
import { andMore } from '../basics/words'

type Sized = { readonly path: string; readonly size: number }

const MB = 1024 ** 2

/** GitHub warns of larger ones, and takes none above 100 MB. */
const LARGEST_FILE = 50 * MB

/** A history holds all files a second time, and goes along wherever the project is pushed. */
const MOST = 1024 * MB

/** The files that stay out, as few as possible: the largest first. */
export const tooLargeForGit = (files: readonly Sized[]): readonly string[] => {
  let all = 0
  return files
    .toSorted((a, b) => a.size - b.size)
    .filter(({ size }) => size > LARGEST_FILE || (all += size) > MOST)
    .map(({ path }) => path)
    .toReversed()
}

/** Says which files stayed out; nothing when none did. */
export const omittedText = (paths: readonly string[]): string | undefined => {
  if (!paths.length) return undefined
  return `Left out of version control, which isn't made for so much data: ${andMore(paths)}. What is left out stays in the folder as it is. Cards that work on a branch of their own don't have it.`
}
