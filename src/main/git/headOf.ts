import { ownMoment } from '../runtimes/pacing'
import { git } from './git'
import { plainHead } from './plainHead'

/** A turn waits for the answer. */
const LONGEST_MS = 3000

/** The commit that a folder is on; nothing outside a repository, or before its first commit. */
export const headOf = async (folder: string): Promise<string | undefined> =>
  (await plainHead(folder)).commit ?? (await askGit(folder).catch(() => undefined))

const askGit = async (folder: string): Promise<string> => {
  await ownMoment()
  return (await git(folder, ['rev-parse', 'HEAD'], { timeoutMs: LONGEST_MS })).trim()
}
