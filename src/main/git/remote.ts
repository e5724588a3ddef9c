/** Pushing, pulling and fetching the branch that is checked out. */
import { messageOf } from '../../shared/basics/messageOf'
import { lockIndex, lockPush } from './checkouts/lock'
import { A_MINUTE, git, tryGit, WITH_HOOKS } from './git'
import { confirmBranch } from './github/confirmedPr'
import { localRef, originRef } from './names'
import { pastOwnFiles } from './ownFilesAside'
import { currentBranch, originUrl, root } from './repository'

/** A branch without an upstream goes to origin, which becomes its upstream. */
export const gitPush = async (folder: string): Promise<string> => {
  const top = await root(folder)
  const branch = await currentBranch(top)
  if (!branch) throw new Error("You aren't on a branch, so nothing was pushed. Make a branch first.")
  return lockPush(top, async () => {
    await confirmBranch(top, branch) // An earlier push may take minutes.
    return push(top, branch)
  })
}

const push = async (top: string, branch: string): Promise<string> => {
  const isPublished = await hasUpstream(top, branch)
  if (!isPublished && !(await originUrl(top)))
    throw new Error(
      'There is no remote to push to yet. Add one in a terminal: git remote add origin <address>',
    )
  try {
    return await git(top, isPublished ? ['push'] : ['push', '-u', 'origin', 'HEAD'], WITH_HOOKS)
  } catch (error) {
    // Somebody else has pushed. Once it is known what, whoever shows the branch offers to sync.
    if (messageOf(error).includes('(fetch first)')) await gitFetch(top)
    throw error
  }
}

/** The address that a push from a folder goes to: that of a remote, or of the one that the branch there goes to. */
export const pushAddress = async (folder: string, remote?: string): Promise<string | undefined> => {
  const usual = async (): Promise<string> => {
    const head = (await tryGit(folder, ['symbolic-ref', '--quiet', 'HEAD'])).trim()
    const format = '--format=%(push:remotename)'
    return (head && (await tryGit(folder, ['for-each-ref', format, head])).trim()) || 'origin'
  }
  const name = remote ?? (await usual())
  const [address] = (await tryGit(folder, ['remote', 'get-url', '--push', '--', name])).split('\n', 1)
  return address?.trim() || remote
}

/** Whether anything was ever pushed to origin from this computer, or to one of its branches, as far as git remembers. */
export const hasPushed = async (folder: string, branch?: string): Promise<boolean> => {
  const pushes = ['--grep-reflog=^update by push', branch ? originRef(branch) : '--remotes=origin']
  const last = ['log', '--walk-reflogs', '--max-count=1', '--no-show-signature', '--format=%gs', ...pushes]
  return Boolean((await tryGit(folder, last)).trim())
}

/** Pulls, if that needs no merge, and pushes. */
export const gitSync = async (folder: string): Promise<string> => {
  await git(folder, ['fetch'], WITH_HOOKS)
  // A pull would write over files that git ignores.
  const merge = () => git(folder, ['merge', '--ff-only', '--no-overwrite-ignore', UPSTREAM], WITH_HOOKS)
  const pulled = await lockIndex(folder, () => pastOwnFiles(folder, UPSTREAM, merge)).catch(
    (error: unknown) => {
      throw /not possible to fast-forward/i.test(messageOf(error))
        ? new Error(BOTH_WENT_ON, { cause: error })
        : error
    },
  )
  return `${pulled}\n${await gitPush(folder)}`.trim()
}

const UPSTREAM = '@{upstream}'

const BOTH_WENT_ON =
  'You and the remote both have new commits, so nothing was synced. Join them in a terminal with “git pull --no-rebase”, then push.'

/** Without a connection, or a repository, nothing is fetched. */
export const gitFetch = async (folder: string): Promise<void> => {
  await tryGit(folder, ['fetch', '--quiet'], A_MINUTE)
}

export const hasUpstream = async (folder: string, branch: string): Promise<boolean> =>
  Boolean((await git(folder, ['for-each-ref', '--format=%(upstream)', localRef(branch)])).trim())
