/** Keeping a branch in step with origin's copy, whether or not it is checked out. */
import { lockIndexOn } from './checkouts/lock'
import { A_MINUTE, git, tryGit, WITH_HOOKS } from './git'
import { baseRef, localRef, originRef, plainName } from './names'
import { hasBranch, isAncestor } from './repository'

/** Brings the local base up to a remote's where that needs no merge and touches no edit; gives whether it is. */
export const pullBase = async (folder: string, base: string, remote = 'origin'): Promise<boolean> => {
  try {
    const [ref, copy] = [localRef(base), baseRef({ base, remote })]
    await git(folder, ['fetch', remote, `+${ref}:${copy}`], A_MINUTE)
    // It may be ahead of that.
    if (await isAncestor(folder, copy, ref).catch(() => false)) return true
    const isHere = await lockIndexOn(folder, base, () =>
      git(folder, ['merge', '--ff-only', '--no-overwrite-ignore', copy], WITH_HOOKS),
    )
    if (!isHere) await git(folder, ['fetch', '.', `${copy}:${ref}`])
    return true
  } catch {
    return false
  }
}

/**
 * Has a push note what becomes of a branch on origin. A clone of one branch, as a shallow one is, follows no other, and
 * git would refuse to push over what it has pushed itself. A hook's own fetch goes by this too, and would fail for a
 * branch that origin doesn't have yet, were it not named by a pattern.
 */
export const following = (branch: string): readonly string[] => [
  '-c',
  `remote.origin.fetch=+${localRef(branch)}*:${originRef(branch)}*`,
]

/**
 * A push of the app's own. The person's settings could have each push take tags along, and a tag may publish a release that
 * isn't out yet.
 */
export const OWN_PUSH = ['push', '--no-follow-tags']

/** Deletes origin's branch, unless it has moved on from the commit that merged. One that origin lacks counts as deleted. */
export const deleteRemoteBranch = async (
  folder: string,
  branch: string,
  merged: string | undefined,
): Promise<void> => {
  const ref = localRef(branch)
  const [tip = ''] = (await git(folder, ['ls-remote', '--heads', 'origin', ref], A_MINUTE)).split('\t')
  if (tip && tip !== merged) throw new Error("It may have commits that its pull request didn't merge.")
  try {
    // A hook would run the project's checks, and there is nothing new to check.
    const options = ['--no-verify', `--force-with-lease=${ref}:${tip}`]
    await git(folder, [...following(branch), 'push', ...options, 'origin', '--delete', ref], A_MINUTE)
  } catch (error) {
    if (!/remote ref does not exist/i.test(String(error))) throw error
  }
}

/** Gives origin a local branch that it lacks. Origin itself is asked: GitHub may have deleted one that was merged. */
export const pushIfMissing = async (folder: string, branch: string): Promise<void> => {
  if (!(await hasBranch(folder, branch))) return
  const ref = localRef(branch)
  if (await tryGit(folder, ['ls-remote', '--heads', 'origin', ref], A_MINUTE)) return
  await git(folder, [...OWN_PUSH, '-u', 'origin', ref], WITH_HOOKS)
}

/** Moves origin's copy of a branch on to one of its commits, and makes that copy the branch's upstream. */
export const pushCommit = async (folder: string, commit: string, branch: string): Promise<void> => {
  await git(folder, [...OWN_PUSH, 'origin', `${plainName(commit)}:${localRef(branch)}`], WITH_HOOKS)
  // A clone of one branch keeps no copies of the others.
  await tryGit(folder, ['branch', `--set-upstream-to=${originRef(branch)}`, branch])
}
