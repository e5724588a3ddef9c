/** A merge commit on the base, wherever the project's folder stands. */
import { DATA_FOLDER } from '../../shared/app/brand'
import { messageOf } from '../../shared/basics/messageOf'
import { conflictLines } from '../../shared/landing/texts'
import { LandConflict } from './checkouts/errors'
import { reuseDependencies } from './checkouts/dependencies/reuse'
import { gitCommitting, gitEntries, tryGit } from './git'
import { underRules } from './messageRules'
import { plainName } from './names'
import { onBranch } from './onBranch'
import { pastOwnFiles } from './ownFilesAside'
import { settleOwnConflicts } from './ownLists'
import { currentBranch, isMerging, pathFromRoot, root } from './repository'
import { changedTrackedFiles, ignoredAmong } from './status'
import { underWayIn } from './underWay'

type Merge = {
  /** The branch that the commit is on. */
  readonly work: string
  readonly commit: string
  readonly base: string
  readonly message: string
  /** For a base that only takes in what is newer: it may just move on, and the person's edits there stay. */
  readonly isCatchUp?: true
}

/** When it fails, the base is as it was. */
export const mergeIntoBase = async (folder: string, merge: Merge): Promise<void> => {
  const { commit, base } = merge
  const top = await root(folder)
  await onBranch(top, base, async checkout => {
    if (checkout === top) await refuseOverOwnWork(folder, top, merge)
    // A hook may need them.
    else await reuseDependencies(folder, checkout, { clone: false })
    const step = (): Promise<void> => mergeOrAbort(checkout, merge)
    // A true merge writes over ignored files without a word.
    if (checkout === top) await pastOwnFiles(folder, plainName(commit), step, { atOnce: true })
    else await step()
  })
}

const mergeOrAbort = async (checkout: string, merge: Merge): Promise<void> => {
  const { work, commit, base, message, isCatchUp } = merge
  const merging = (): Promise<string> =>
    // Rules for messages let git's own pass.
    underRules([message, `Merge branch '${work}' into ${base}`], async (text, options) => {
      // It has merged already, and only its message was refused.
      const isMerged = await isMerging(checkout)
      const how = isCatchUp ? ['--ff', '--no-autostash'] : ['--no-ff']
      const args = isMerged ? ['commit'] : ['merge', ...how, plainName(commit)]
      return gitCommitting(checkout, [...args, ...(isCatchUp ? ['--no-verify'] : []), '-m', text], options)
    })
  try {
    try {
      await merging()
    } catch (error) {
      // The app's own lists are joined, or the person would have to merge them by hand.
      if (!(await settleOwnConflicts(checkout))) throw error
      await merging()
    }
  } catch (error) {
    const isConflict = (await tryGit(checkout, ['ls-files', '--unmerged'])) !== ''
    await tryGit(checkout, ['merge', '--abort'])
    const said = messageOf(error)
    if (isConflict)
      throw new LandConflict(`${work} doesn't merge cleanly into ${base}.\n${conflictLines(said)}`)
    // Or a hook has refused it.
    throw new Error(`Couldn't merge ${work} into ${base}.\n${said}`, { cause: error })
  }
}

/** Fails while the person has edits to tracked files on a branch that is to change for good. */
export const refuseOverEdits = async (folder: string, branch: string): Promise<void> => {
  if ((await currentBranch(folder)) === branch && (await changedTrackedFiles(folder)).length)
    throw new Error(`Commit or stash your changes on ${branch} first.`)
}

const refuseOverOwnWork = async (
  folder: string,
  top: string,
  { work, commit, base, isCatchUp }: Merge,
): Promise<void> => {
  if (!isCatchUp) await refuseOverEdits(folder, base)
  // Theirs may have changed only the board. It would be taken back with a merge that git refuses to begin.
  const begun = underWayIn(top)
  if (begun) throw new Error(`A ${begun} is under way on ${base}. Finish it first.`)
  // Git stops at an untracked file that is in the way, but a true merge writes over an ignored one without a word.
  const added = await gitEntries(top, [
    'diff',
    '--name-only',
    '-z',
    '--no-renames',
    '--diff-filter=A',
    `HEAD...${commit}`,
  ])
  // The app's own give way.
  const appData = `${await pathFromRoot(folder)}${DATA_FOLDER}/`
  const theirs = added.filter(path => !path.startsWith(appData))
  const [ignored] = await ignoredAmong(top, theirs)
  if (ignored)
    throw new Error(`${work} would overwrite ${ignored}, which git ignores on ${base}. Move it first.`)
}
