/** Bringing the branch on which work lands up to the newest code, before more work begins there. */
import { unique } from '../../shared/basics/lists'
import { followsBase, type MissedNews } from '../../shared/git/workBranch'
import { ensureWorkBranch } from './branches'
import { lockWorktree } from './checkouts/lock'
import { formerTips } from './formerTips'
import { fetchNewest, hasNews, joinOrigin, pushedByOthers, takeIn } from './joinOrigin'
import { localRef, originRef } from './names'
import { baseBranch, commitOf, hasBranch, isAncestor } from './repository'

/**
 * Has a work branch take in what others merged into it on origin, and what is new on the base that it follows, here and
 * there. Gives what it couldn't take in. The base itself stays where it is, for the person to pull. It waits for landings
 * only where there is something to take in.
 */
export const catchUp = async (folder: string, work: string): Promise<readonly MissedNews[]> => {
  await ensureWorkBranch(folder, work)
  if (!(await hasBranch(folder, work))) return []
  const base = followsBase(work) ? await baseBranch(folder) : undefined
  await fetchNewest(folder, unique([work, base ?? work]))

  const hasTheirs = await pushedByOthers(folder, work)
  const missed = hasTheirs ? await lockWorktree(folder, () => joinOrigin(folder, work)) : undefined
  const ofBase = base && base !== work ? await takeInBase(folder, work, base) : []
  return missed ? [missed, ...ofBase] : ofBase
}

const takeInBase = async (folder: string, work: string, base: string): Promise<readonly MissedNews[]> => {
  const here = (await hasBranch(folder, base)) ? localRef(base) : undefined
  const ofOrigin = await newsOnOrigin(folder, base)
  const missed: MissedNews[] = []
  // Origin's first: it mostly has all that is here.
  for (const [from, ref] of [[`origin/${base}`, ofOrigin] as const, [base, here] as const]) {
    if (!ref || !(await hasNews(folder, ref, work))) continue
    const rest = await lockWorktree(folder, () => takeIn(folder, work, from, ref))
    const isKnown = missed.length > 0 && ofOrigin !== undefined && (await isAncestor(folder, ref, ofOrigin))
    if (rest && !isKnown) missed.push(rest)
  }
  return missed
}

/** Origin's copy of a branch, unless it was here already and the person has taken it back. */
const newsOnOrigin = async (folder: string, branch: string): Promise<string | undefined> => {
  const tip = await commitOf(folder, originRef(branch))
  const former = tip ? await formerTips(folder, localRef(branch)) : []
  return tip && former.every(({ commit }) => commit !== tip) ? originRef(branch) : undefined
}
