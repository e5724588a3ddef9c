import { readGit } from './readGit'

/** A turn waits for the answer. */
const LONGEST_MS = 3000

/** The commit that a folder is on; nothing outside a repository, or before its first commit. */
export const headOf = (folder: string): Promise<string | undefined> =>
  readGit(folder, ['rev-parse', 'HEAD'], LONGEST_MS).then(
    commit => commit.trim(),
    () => undefined,
  )
