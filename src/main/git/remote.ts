/** Pushing, pulling and fetching the branch that is checked out. */
import { A_MINUTE, git, tryGit, TWO_MINUTES } from './git'
import { localRef } from './names'
import { currentBranch, root } from './repository'

/** A branch without an upstream goes to origin, which becomes its upstream. */
export const gitPush = async (folder: string): Promise<string> => {
  const top = await root(folder)
  const branch = await currentBranch(top)
  if (!branch) throw new Error("You aren't on a branch, so nothing was pushed. Make a branch first.")
  return git(top, (await hasUpstream(top, branch)) ? ['push'] : ['push', '-u', 'origin', 'HEAD'], TWO_MINUTES)
}

/** Pulls, if that needs no merge, and pushes. */
export const gitSync = async (folder: string): Promise<string> => {
  const pulled = await git(await root(folder), ['pull', '--ff-only'], TWO_MINUTES)
  return `${pulled}\n${await gitPush(folder)}`.trim()
}

/** Without a connection, or a repository, nothing is fetched. */
export const gitFetch = async (folder: string): Promise<void> => {
  await tryGit(folder, ['fetch', '--quiet'], A_MINUTE)
}

const hasUpstream = async (folder: string, branch: string): Promise<boolean> =>
  Boolean((await git(folder, ['for-each-ref', '--format=%(upstream)', localRef(branch)])).trim())
