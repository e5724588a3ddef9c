/**
 * Where a card's own commits begin. Its branch holds the base as that was then, and the person may amend, drop or reset
 * what stands there while the card is under way. That must neither come back with the card nor conflict with it.
 */
import { unique } from '../../../shared/basics/lists'
import type { WorktreeRecord } from '../../../shared/chat/work'
import { CARD_START } from '../../../shared/landing/texts'
import { formerTips, isTakenOver, takenOutOf } from '../formerTips'
import { git, tryGit } from '../git'
import { baseRef, localRef, plainName } from '../names'
import { commitOf } from '../repository'
import { type Checkout, topOf } from './places'

/** Writes down the commit on which a checkout's branch stands now. Git keeps it with the checkout. */
export const markStart = async (top: string, commit: string): Promise<void> => {
  await git(top, ['update-ref', CARD_START, plainName(commit)])
}

/**
 * The newest commit of a branch that was its base once and isn't in there any more, or a copy of one; none while the base
 * only grows. Agents rebase and merge too, so where the base has stood counts as well, unless the base had that from the
 * branch.
 */
export const droppedBase = async (
  record: Checkout & Pick<WorktreeRecord, 'base' | 'remote'>,
): Promise<string | undefined> => {
  const top = topOf(record)
  const [base, branch] = [baseRef(record), localRef(record.branch)]
  // Where a remote's base counts, the person's own may have commits that they haven't pushed.
  const ownBase = record.remote ? await formerTips(top, localRef(record.base)) : []
  const start = await commitOf(top, CARD_START)
  const former = await takenOutOf(top, base, branch, [start, ...ownBase.map(({ commit }) => commit)])
  const places = await formerTips(top, branch)
  const own = new Set(places.filter(tip => !isTakenOver(tip)).map(({ commit }) => commit))
  const dropped = former.find(commit => !own.has(commit))
  const rebasedOn = places.flatMap(({ how }) => / onto ([\da-f]{40,})$/.exec(how)?.[1] ?? [])
  if (!rebasedOn.length) return dropped
  const stoodOn = unique([...(start ? [start] : []), ...rebasedOn])
  return (await lastCopied(top, branch, stoodOn, [base, ...(dropped ? [dropped] : [])])) ?? dropped
}

/**
 * A rebase by hand takes along what the branch stood on, as commits with other names and the same changes. Gives the
 * newest of those with which the branch goes on after some others.
 */
const lastCopied = async (
  top: string,
  branch: string,
  stoodOn: readonly string[],
  after: readonly string[],
): Promise<string | undefined> => {
  const since = [...stoodOn.map(place => `${place}...${branch}`), ...after.map(place => `^${place}`)]
  const marked = ['rev-list', '--cherry-mark', '--right-only', '--no-merges', '--topo-order', '--reverse']
  const commits = (await tryGit(top, [...marked, ...since, '--'])).split('\n').filter(Boolean)
  const firstOwn = commits.findIndex(commit => !commit.startsWith('='))
  return (firstOwn < 0 ? commits : commits.slice(0, firstOwn)).at(-1)?.slice(1)
}
