/** The files of a project, and finding one by a part of its name. */
import { DATA_FOLDER } from '../../shared/app/brand'
import { projectFilesOf } from '../git/repository'
import { walkFiles } from './walkFiles'

/** The files that fit what was typed, best first, as paths within the folder. Without a query, the first files. */
export const searchFiles = async (folder: string, query: string, most = 30): Promise<readonly string[]> => {
  const sought = query.toLowerCase()
  return (await listFiles(folder))
    .flatMap(path => {
      const score = scoreOf(path.toLowerCase(), sought)
      return score === undefined ? [] : { path, score }
    })
    .toSorted((one, other) => one.score - other.score)
    .slice(0, most)
    .map(({ path }) => path)
}

/** Lower is better: the beginning of the name, then the name, the path, and single letters; short paths first. */
const scoreOf = (path: string, sought: string): number | undefined => {
  if (!sought) return 0
  const length = path.length / 1000
  const name = path.slice(path.lastIndexOf('/') + 1)
  if (name.startsWith(sought)) return length
  if (name.includes(sought)) return 1 + length
  if (path.includes(sought)) return 2 + length
  return hasInOrder(path, sought) ? 3 + length : undefined
}

const hasInOrder = (path: string, letters: string): boolean => {
  let from = 0
  for (const letter of letters) {
    const at = path.indexOf(letter, from)
    if (at < 0) return false
    from = at + letter.length
  }
  return true
}

const MOST_FILES = 20_000

/** How long a list is used again, in milliseconds: someone who searches types on. */
const FRESH_MS = 15_000

const lists = new Map<string, { readonly at: number; readonly files: Promise<readonly string[]> }>()

/** What git knows or would take, or else whatever lies in the folder. */
export const listFiles = (folder: string): Promise<readonly string[]> => {
  const known = lists.get(folder)
  if (known && Date.now() - known.at < FRESH_MS) return known.files
  const files = filesNow(folder)
  lists.set(folder, { at: Date.now(), files })
  return files
}

/** The same, as it is at this moment. */
export const filesNow = (folder: string): Promise<readonly string[]> =>
  filesOfGit(folder).catch(() => filesIn(folder)) // Not every project is a repository.

const filesOfGit = async (folder: string): Promise<readonly string[]> =>
  (await projectFilesOf(folder)).slice(0, MOST_FILES)

/** What programs make and install, which nobody looks for. */
const SKIPPED = new Set(['.git', 'node_modules', DATA_FOLDER, 'dist', 'out', 'build', '__pycache__'])

const isSkipped = (name: string): boolean => SKIPPED.has(name) || (name.startsWith('.') && name !== '.github')

const filesIn = (folder: string): Promise<readonly string[]> =>
  walkFiles(folder, { isSkipped, most: MOST_FILES })
