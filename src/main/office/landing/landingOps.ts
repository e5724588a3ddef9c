/*
 * Puts the git and GitHub functions that landing needs behind one object, which holds no state of
 * its own. Apart from two small wrappers, its entries are the imported functions themselves, so
 * their signatures and errors reach the callers unchanged. The order of calls is up to those
 * callers: `offerCard`, for instance, takes in others' commits before it rebases. Replacing an
 * entry affects only calls made through this table, not functions that a caller imports directly,
 * such as `currentBranch`.
 */
import { branchWork, broughtSince, hasLandedWhole, landingCommit } from '../../git/checkouts/landed'
import {
  hasNews,
  isMergedWhole,
  isSent,
  isTheirCopy,
  leaveMerged,
  pushBranch,
  renameBranch,
  takeInOthers,
} from '../../git/checkouts/offering'
import { listWorktrees } from '../../git/checkouts/places'
import { rebaseOnBase } from '../../git/checkouts/rebasing'
import { bringIgnoredWork } from '../../git/checkouts/ignoredWork'
import { cleanupMerged, removeWorktree, setAsideWorktree } from '../../git/checkouts/removing'
import { commitOwnEdits, folderStatus, landLocally } from '../../git/checkouts/squash'
import { commitAll, hasUncommitted, landedIn, lastActivity } from '../../git/checkouts/work'
import { cardPrs } from '../../git/github/cardPrs'
import { ghReady, isGitHub } from '../../git/github/gh'
import { knownBase, publishedBase } from '../../git/github/home'
import { closeCardPr, holdCardPr, mergePrForBranch } from '../../git/github/merging'
import { commentOnPr, createPrForBranch, reviewPrForBranch } from '../../git/github/pullRequests'
import { isOnOrigin, joinNewest, pushBase } from '../../git/joinOrigin'
import { deleteRemoteBranch, pullBase } from '../../git/origin'
import { originUrl } from '../../git/repository'
import { ignoredAmong } from '../../git/status'

/** The steps of git and GitHub by which finished work lands or goes, in one table so that others can take their place. */
export const landingOps = {
  listWorktrees,
  lastActivity,
  hasUncommitted,
  landedIn,
  hasLandedWhole,
  branchWork,
  landingCommit,
  broughtSince,
  folderStatus,
  ignoredAmong,
  bringIgnoredWork,

  commitAll,
  rebaseOnBase,
  commitOwnEdits,
  landLocally,
  pullBase,
  joinNewest,
  pushBase,
  isOnOrigin,

  // The address has to be awaited first, since the check is on the address and not on the folder.
  // If reading it fails, the caller gets that error instead of false.
  githubRemote: async (folder: string): Promise<boolean> => isGitHub(await originUrl(folder)),
  // An undefined or empty address gives false. True says nothing about the host, so it doesn't
  // imply `githubRemote`.
  hasOrigin: async (folder: string): Promise<boolean> => Boolean(await originUrl(folder)),
  ghReady,
  publishedBase,
  knownBase,
  cardPrs,
  hasNews,
  takeInOthers,
  isTheirCopy,
  renameBranch,
  isSent,
  pushBranch,
  leaveMerged,
  isMergedWhole,
  createPrForBranch,
  commentOnPr,
  reviewPrForBranch,
  mergePrForBranch,
  holdCardPr,
  closeCardPr,
  deleteRemoteBranch,

  cleanupMerged,
  removeWorktree,
  setAsideWorktree,
}
