import { branchWork, landingCommit } from '../../git/checkouts/landed'
import { listWorktrees } from '../../git/checkouts/places'
import { rebaseOnBase } from '../../git/checkouts/rebasing'
import { cleanupMerged, removeWorktree, setAsideWorktree } from '../../git/checkouts/removing'
import { commitOwnEdits, folderStatus, landLocally } from '../../git/checkouts/squash'
import { commitAll, hasUncommitted, landedIn, lastActivity, pushBranch } from '../../git/checkouts/work'
import { ghReady, isGitHub } from '../../git/github/gh'
import { mergePrForBranch, prMerged } from '../../git/github/merging'
import { createPrForBranch, reviewPrForBranch } from '../../git/github/pullRequests'
import { isOnOrigin, joinNewest, pushJoined } from '../../git/joinOrigin'
import { pullBase } from '../../git/origin'
import { originUrl } from '../../git/repository'

/** The steps of git and GitHub by which finished work lands or goes, in one table so that others can take their place. */
export const landingOps = {
  listWorktrees,
  lastActivity,
  hasUncommitted,
  landedIn,
  branchWork,
  landingCommit,
  folderStatus,

  commitAll,
  rebaseOnBase,
  commitOwnEdits,
  landLocally,
  pullBase,
  joinNewest,
  pushJoined,
  isOnOrigin,

  githubRemote: async (folder: string): Promise<boolean> => isGitHub(await originUrl(folder)),
  hasOrigin: async (folder: string): Promise<boolean> => Boolean(await originUrl(folder)),
  ghReady,
  pushBranch,
  createPrForBranch,
  reviewPrForBranch,
  mergePrForBranch,
  prMerged,

  cleanupMerged,
  removeWorktree,
  setAsideWorktree,
}
