/** What a review shows: the changed files, and for a branch its commits. */
import { useEffect, useState } from 'react'
import type { BranchCommit } from '../../../shared/channels/branches'
import type { FileChange } from '../../../shared/channels/git'
import { api } from '../../app/state/api'
import { errorText } from '../../ui/format'
import { ownFirst } from '../changes/groups'

export type ReviewSource =
  /** Changes that aren't committed yet: all, or those of some files, named from the project's folder. */
  | { readonly kind: 'working'; readonly only?: readonly string[]; readonly title?: string }
  /** What one turn itself changed, or some files of that, named from the project's folder. */
  | {
      readonly kind: 'turn'
      readonly turnId: string
      readonly only?: readonly string[]
      readonly title: string
    }
  /** What a branch adds to its base; without a head, the one that is checked out. */
  | {
      readonly kind: 'branch'
      readonly base: string
      readonly head?: string
      readonly title?: string
      /** The card whose work it is. */
      readonly cardId?: string
      /** The head is that card's own branch, which goes when its work has landed. */
      readonly lands?: true
    }

export type ReviewedFile = FileChange & {
  /** It stands for what is staged of the file. */
  readonly staged?: true
}

export type Review = {
  readonly files: readonly ReviewedFile[]
  /** Newest first. */
  readonly commits: readonly BranchCommit[]
  /** What the branch was held against. */
  readonly base?: string
  /** The way from the repository's top, where the files' paths begin, down to the project. */
  readonly below: string
}

/** Read once, when the review opens. */
export const useReviewFiles = (
  projectId: string,
  source: ReviewSource,
): { readonly review?: Review; readonly error?: string } => {
  const [answer, setAnswer] = useState<{ readonly review?: Review; readonly error?: string }>({})
  const [asked] = useState(source)
  useEffect(() => {
    let isWanted = true
    const take = (next: typeof answer): void => {
      if (isWanted) setAnswer(next)
    }
    read(projectId, asked).then(
      review => take({ review }),
      (error: unknown) => take({ error: errorText(error) }),
    )
    return () => {
      isWanted = false
    }
  }, [projectId, asked])
  return answer
}

const read = async (projectId: string, source: ReviewSource): Promise<Review> => {
  if (source.kind === 'turn') {
    const changed = await api.turnFiles(projectId, source.turnId)
    const files = changed.filter(({ path }) => source.only?.includes(path) ?? true)
    return { files, commits: [], below: '' }
  }
  const status = await api.gitStatus(projectId)
  const { below } = status
  if (source.kind === 'branch') {
    const { base, files, commits } = await api.branchDiff(projectId, source.base, source.head)
    return { base, files: ownFirst(files, status), commits, below }
  }
  const only = source.only && new Set(source.only.map(path => below + path))
  const files: readonly ReviewedFile[] = [
    ...status.staged.map(file => ({ ...file, staged: true }) as const),
    ...status.changes,
  ]
  const shown = only ? files.filter(({ path }) => only.has(path)) : files
  return { files: ownFirst(shown, status), commits: [], below }
}
