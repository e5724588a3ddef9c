/** What a change touched, as git knows it. */
import { git, gitEntries } from '../git/git'
import { siftFiles } from './filePaths'

type Changes = {
  readonly files: readonly string[]
  /** Git couldn't compare with the base branch, so what was committed is missing. */
  readonly baseUnknown: boolean
}

/** The files of a folder that aren't committed as they are, and those committed since it left the base branch. */
export const changedFiles = async (folder: string, base?: string): Promise<Changes> => {
  const [uncommitted, committed] = await Promise.all([
    uncommittedIn(folder).catch(() => []), // Not every project is a repository.
    base ? committedSince(folder, base).catch(() => undefined) : [],
  ])
  // This also drops what was deleted.
  const { files } = await siftFiles(folder, [...uncommitted, ...(committed ?? [])].filter(isProjectsOwn))
  return { files: files.toSorted(), baseUnknown: !committed }
}

const uncommittedIn = async (folder: string): Promise<readonly string[]> => {
  const [prefix, entries] = await Promise.all([
    git(folder, ['rev-parse', '--show-prefix']),
    gitEntries(folder, ['status', '--porcelain', '-z', '--no-renames', '--untracked-files=all', '--', '.']),
  ])
  // An entry is two letters, a space and the path from the top of the repository, which may lie above the folder.
  const start = 3 + prefix.replace(/\n$/, '').length
  return entries.map(entry => entry.slice(start))
}

const committedSince = (folder: string, base: string): Promise<readonly string[]> =>
  gitEntries(folder, ['diff', '--name-only', '-z', '--relative', '--end-of-options', `${base}...HEAD`, '--'])

const isProjectsOwn = (path: string): boolean =>
  (!path.startsWith('.') || path.startsWith('.github/')) && !path.split('/').includes('node_modules')
