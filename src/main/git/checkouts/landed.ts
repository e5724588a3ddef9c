/** What finished work has become on its base: mostly one commit, which is found before the branch has gone. */
import type { WorktreeRecord } from '../../../shared/chat/work'
import { git, tryGit } from '../git'
import { literal, localRef } from '../names'
import { commitOf, isAncestor, root } from '../repository'
import { branchPaths } from './work'

type Branch = Pick<WorktreeRecord, 'branch' | 'base' | 'path' | 'top'>

/** What finds a branch's work again once the branch has gone. */
export type BranchWork = {
  /** The branch's last commit, */
  readonly tip: string
  /** and one of the files that it changed; none when there was nothing to land. */
  readonly file?: string | undefined
  /** All of it is in the base without a landing: somebody has merged the branch by hand. */
  readonly isInHistory: boolean
}

export const branchWork = async (folder: string, record: Branch): Promise<BranchWork | undefined> => {
  const ref = localRef(record.branch)
  const tip = await commitOf(folder, ref)
  if (!tip) return undefined
  const [file] = await branchPaths(folder, record)
  const isInHistory =
    file === undefined &&
    (await isAncestor(folder, ref, localRef(record.base))) &&
    (await hadCommits(folder, ref))
  return { tip, file, isInHistory }
}

/** The commit that brought a branch's work to its base, if it is there and was made for that. */
export const landingCommit = async (
  folder: string,
  base: string,
  { tip, file }: BranchWork,
): Promise<string | undefined> => {
  if (file === undefined) return undefined
  const since = ['log', '--no-show-signature', '--format=%H', `${tip}..${localRef(base)}`]
  // Others may have changed the file since.
  return (
    (await git(await root(folder), [...since, '--', literal(file)])).trim().split('\n').at(-1) || undefined
  )
}

/** Whether anybody ever committed on a branch; otherwise it was only cut, and rebased. */
const hadCommits = async (folder: string, ref: string): Promise<boolean> =>
  /^(?:commit|cherry-pick|revert|am)\b/m.test(await tryGit(folder, ['log', '-g', '--format=%gs', ref, '--']))
