/**
 * Where a card's own commits begin. Its branch holds the base as that was then, and the person may amend, drop or reset
 * what stands there while the card is under way. That must neither come back with the card nor conflict with it.
 */
import { unique } from '../../../shared/basics/lists'
import type { WorktreeRecord } from '../../../shared/chat/work'
import { CARD_START } from '../../../shared/landing/texts'
import { cameFromElsewhere, formerTips, droppedFrom } from '../formerTips'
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
  const former = await droppedFrom(top, base, branch, [start, ...ownBase.map(({ commit }) => commit)])
  const places = await formerTips(top, branch)
  const own = new Set(places.filter(tip => !cameFromElsewhere(tip)).map(({ commit }) => commit))
  const dropped = former.find(commit => !own.has(commit))
  const rebasedOn = places.flatMap(({ how }) => / onto ([\da-f]{40,})$/.exec(how)?.[1] ?? [])
  if (!rebasedOn.length) return dropped
  const stoodOn = unique([...(start ? [start] : []), ...rebasedOn])
  return (await lastCopied(top, branch, stoodOn, [base, ...(dropped ? [dropped] : [])])) ?? dropped
}

/**
 * A rebase by hand takes along what the branch stood on, as commits with other names. They have the same changes or, where
 * something beside those has changed, still the same author, time and title. Gives the newest of those with which the
 * branch goes on after some others.
 */
const lastCopied = async (
  top: string,
  branch: string,
  stoodOn: readonly string[],
  after: readonly string[],
): Promise<string | undefined> => {
  const log = async (...asked: readonly string[]): Promise<readonly RegExpMatchArray[]> => {
    const flags = ['--no-show-signature', '--no-merges', '--topo-order', '--format=%m%H %at %ae %s']
    return [...(await tryGit(top, ['log', ...flags, ...asked, '--'])).matchAll(/^(.)([\da-f]+) (.*)$/gm)]
  }
  const originals = new Set((await log(...stoodOn, `^${branch}`)).map(([, , , made]) => made))
  const sides = stoodOn.map(place => `${place}...${branch}`)
  const since = await log('--cherry-mark', '--right-only', '--reverse', ...sides)
  // The originals may be among those others again, so they can't be left out before.
  const ahead = new Set((await log(branch, ...after.map(place => `^${place}`))).map(([, , commit]) => commit))
  const commits = since.filter(([, , commit]) => ahead.has(commit))
  const firstOwn = commits.findIndex(([, mark, , made]) => mark !== '=' && !originals.has(made))
  return (firstOwn < 0 ? commits : commits.slice(0, firstOwn)).at(-1)?.[2]
}
