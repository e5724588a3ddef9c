/** What the buttons of a whole group of changed files stand for. */
import { DATA_FOLDER } from '../../../shared/app/brand'
import type { FileChange, GitStatus } from '../../../shared/channels/git'

/** What "Discard all changes" throws away: neither the team with its board and notes, nor a file in conflict. */
export const discardable = ({ changes, below }: Pick<GitStatus, 'changes' | 'below'>): readonly string[] =>
  changes
    .filter(({ path, status }) => status !== 'C' && !path.startsWith(`${below}${DATA_FOLDER}/`))
    .map(({ path }) => path)

/** Where git holds what is staged of some files: a renamed one also under its old name, as a deletion. */
export const stagedPaths = (files: readonly FileChange[]): readonly string[] =>
  files.flatMap(({ path, from, status }) => (status === 'R' && from ? [from, path] : [path]))
