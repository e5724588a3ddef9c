/** A merge commit on the base, wherever the project's folder stands. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { conflictLines } from '../../shared/landing/texts'
import { messageOf } from '../../shared/basics/messageOf'
import { reuseDependencies } from './checkouts/setup'
import { gitCommitting, gitEntries, tryGit } from './git'
import { plainName } from './names'
import { onBranch } from './onBranch'
import { isMerging, pathFromRoot, root } from './repository'
import { changedTrackedFiles } from './status'

type Merge = {
  /** The branch that the commit is on. */
  readonly work: string
  readonly commit: string
  readonly base: string
  readonly message: string
}

/** When it fails, the base is as it was. */
export const mergeIntoBase = async (folder: string, merge: Merge): Promise<void> => {
  const { work, commit, base, message } = merge
  const top = await root(folder)
  await onBranch(top, base, async checkout => {
    if (checkout === top) await refuseOverOwnWork(folder, top, merge)
    // A hook may need them.
    else await reuseDependencies(folder, join(checkout, await pathFromRoot(folder)), { clone: false })
    try {
      await gitCommitting(checkout, ['merge', '--no-ff', '-m', message, plainName(commit)])
    } catch (error) {
      const isConflict = (await tryGit(checkout, ['ls-files', '--unmerged'])) !== ''
      const said = messageOf(error)
      await tryGit(checkout, ['merge', '--abort'])
      // Or a hook has refused it.
      const failure = isConflict
        ? `${work} doesn't merge cleanly into ${base}.\n${conflictLines(said)}\nNothing was merged. Merge ${base} into ${work}, resolve it there, and promote again.`
        : `Couldn't merge ${work} into ${base}.\n${said}`
      throw new Error(failure, { cause: error })
    }
  })
}

const refuseOverOwnWork = async (
  folder: string,
  top: string,
  { work, commit, base }: Merge,
): Promise<void> => {
  if ((await changedTrackedFiles(folder)).length)
    throw new Error(`Commit or stash your changes on ${base} first.`)
  // Theirs may have changed only the board. It would be taken back with a merge that git refuses to begin.
  if (await isMerging(top))
    throw new Error(`A merge or cherry-pick is under way on ${base}. Finish it first.`)
  await refuseOverIgnored(top, commit, base, work)
}

/** Git stops at an untracked file that is in the way, but a true merge writes over an ignored one without a word. */
export const refuseOverIgnored = async (
  top: string,
  commit: string,
  branch: string,
  what = commit,
): Promise<void> => {
  const added = await gitEntries(top, [
    'diff',
    '--name-only',
    '-z',
    '--no-renames',
    '--diff-filter=A',
    `HEAD...${commit}`,
  ])
  const input = added.filter(path => existsSync(join(top, path))).join('\0')
  const [ignored] = input ? (await tryGit(top, ['check-ignore', '-z', '--stdin'], { input })).split('\0') : []
  if (ignored)
    throw new Error(`${what} would overwrite ${ignored}, which git ignores on ${branch}. Move it first.`)
}
