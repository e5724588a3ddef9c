/**
 * Where a card's own commits begin. Its branch holds the base as that was then, and the person may amend, drop or reset
 * what stands there while the card is under way. That must neither come back with the card nor conflict with it.
 */
import type { WorktreeRecord } from '../../../shared/chat/work'
import { CARD_START } from '../../../shared/landing/texts'
import { formerTips, isTakenOver, takenOutOf } from '../formerTips'
import { git } from '../git'
import { baseRef, localRef, plainName } from '../names'
import { commitOf } from '../repository'
import { type Checkout, topOf } from './places'

/** Writes down the commit on which a checkout's branch stands now. Git keeps it with the checkout. */
export const markStart = async (top: string, commit: string): Promise<void> => {
  await git(top, ['update-ref', CARD_START, plainName(commit)])
}

/**
 * The newest commit of a branch that was its base once and isn't in there any more; none while the base only grows. Agents
 * rebase and merge too, so where the base has stood counts as well, unless the base had that from the branch.
 */
export const droppedBase = async (
  record: Checkout & Pick<WorktreeRecord, 'base' | 'remote'>,
): Promise<string | undefined> => {
  const top = topOf(record)
  const [base, branch] = [baseRef(record), localRef(record.branch)]
  // Where a remote's base counts, the person's own may have commits that they haven't pushed.
  const ownBase = record.remote ? await formerTips(top, localRef(record.base)) : []
  const known = [await commitOf(top, CARD_START), ...ownBase.map(({ commit }) => commit)]
  const former = await takenOutOf(top, base, branch, known)
  if (!former.length) return undefined
  const made = (await formerTips(top, branch)).filter(tip => !isTakenOver(tip))
  const own = new Set(made.map(({ commit }) => commit))
  return former.find(commit => !own.has(commit))
}
