/** Keeping a branch in step with origin's copy, whether or not it is checked out. */
import { lockIndexOn } from './checkouts/lock'
import { A_MINUTE, git, tryGit, TWO_MINUTES } from './git'
import { localRef, originRef, plainName } from './names'
import { hasBranch, isAncestor } from './repository'

/** Brings the local base up to origin's where that needs no merge and touches no edit; gives whether it is. */
export const pullBase = async (folder: string, base: string): Promise<boolean> => {
  try {
    const ref = localRef(base)
    await git(folder, ['fetch', 'origin', `+${ref}:${originRef(base)}`], A_MINUTE)
    // It may be ahead of origin's.
    if (await isAncestor(folder, originRef(base), ref).catch(() => false)) return true
    const isHere = await lockIndexOn(folder, base, () =>
      git(folder, ['merge', '--ff-only', '--no-overwrite-ignore', originRef(base)], A_MINUTE),
    )
    if (!isHere) await git(folder, ['fetch', '.', `${originRef(base)}:${ref}`])
    return true
  } catch {
    return false
  }
}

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
    await git(folder, ['push', `--force-with-lease=${ref}:${tip}`, 'origin', '--delete', ref], A_MINUTE)
  } catch (error) {
    if (!/remote ref does not exist/i.test(String(error))) throw error
  }
}

/** Gives origin a local branch that it lacks. Origin itself is asked: GitHub may have deleted one that was merged. */
export const pushIfMissing = async (folder: string, branch: string): Promise<void> => {
  if (!(await hasBranch(folder, branch))) return
  const ref = localRef(branch)
  if (await tryGit(folder, ['ls-remote', '--heads', 'origin', ref], A_MINUTE)) return
  await git(folder, ['push', '-u', 'origin', ref], TWO_MINUTES)
}

/** Moves origin's copy of a branch on to one of its commits, and makes that copy the branch's upstream. */
export const pushCommit = async (folder: string, commit: string, branch: string): Promise<void> => {
  await git(folder, ['push', 'origin', `${plainName(commit)}:${localRef(branch)}`], TWO_MINUTES)
  // A clone of one branch keeps no copies of the others.
  await tryGit(folder, ['branch', `--set-upstream-to=${originRef(branch)}`, branch])
}
