/** What the buttons of a whole group of changed files stand for. */
import { DATA_FOLDER } from '../../../shared/app/brand'
import type { FileChange, GitStatus } from '../../../shared/channels/git'

type Below = Pick<GitStatus, 'below'>

const isTeamFile = ({ path }: FileChange, { below }: Below): boolean =>
  path.startsWith(`${below}${DATA_FOLDER}/`)

/** The person's own files first: agents change the team's with every step. One in conflict waits for the person. */
export const ownFirst = <File extends FileChange>(files: readonly File[], at: Below): readonly File[] => {
  const isLast = (file: File): boolean => file.status !== 'C' && isTeamFile(file, at)
  return [...files.filter(file => !isLast(file)), ...files.filter(isLast)]
}

/** What "Discard all changes" throws away: neither the team with its board and notes, nor a file in conflict. */
export const discardable = ({ changes, below }: Pick<GitStatus, 'changes' | 'below'>): readonly string[] =>
  changes.filter(file => file.status !== 'C' && !isTeamFile(file, { below })).map(({ path }) => path)

/** Where git holds what is staged of some files: a renamed one also under its old name, as a deletion. */
export const stagedPaths = (files: readonly FileChange[]): readonly string[] =>
  files.flatMap(({ path, from, status }) => (status === 'R' && from ? [from, path] : [path]))
