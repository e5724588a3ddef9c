/** Keeping a branch in step with origin's copy, whether or not it is checked out. */
import { A_MINUTE, git, tryGit, TWO_MINUTES } from './git'
import { localRef, originRef, plainName } from './names'
import { currentBranch, hasBranch } from './repository'

/** Brings the local base up to origin's where that needs no merge and touches no edit; otherwise it stays. */
export const pullBase = async (folder: string, base: string): Promise<void> => {
  try {
    const ref = localRef(base)
    await git(folder, ['fetch', 'origin', `+${ref}:${originRef(base)}`], A_MINUTE)
    if ((await currentBranch(folder)) === base)
      await git(folder, ['merge', '--ff-only', '--no-overwrite-ignore', originRef(base)], A_MINUTE)
    else await git(folder, ['fetch', '.', `${originRef(base)}:${ref}`])
  } catch {
    // The next pull brings what this one couldn't.
  }
}

/** A branch that origin doesn't have counts as deleted. */
export const deleteRemoteBranch = async (folder: string, branch: string): Promise<void> => {
  try {
    await git(folder, ['push', 'origin', '--delete', localRef(branch)], A_MINUTE)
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
