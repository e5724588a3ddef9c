/** Which of the ready cards start now, and how many may run at once. */
import { lastPart, type Overlap, overlap } from '../board/touches'

/** A card as the scheduler sees it. */
export type Schedulable = {
  readonly id: string
  readonly title: string
  /** Its Touches; for the first card of a bundle, those of all its cards. */
  readonly files?: readonly string[] | undefined
  /** Its agent's Touches often miss. */
  readonly cautious?: boolean
  /** The cards that have to run before it can go on. It keeps none of them from its files. */
  readonly waitsFor?: ReadonlySet<string>
}

/**
 * Fills the free slots with candidates, most urgent first. One that overlaps a running or just started card gets a
 * waiting line and doesn't hold up those behind it.
 */
export const pickRunnable = <Card extends Schedulable>(
  candidates: readonly Card[],
  running: readonly Schedulable[],
  slots: number,
  hot?: readonly string[],
): { readonly start: readonly Card[]; readonly waits: ReadonlyMap<string, string> } => {
  const start: Card[] = []
  const waits = new Map<string, string>()
  for (const card of candidates) {
    if (start.length >= slots) break
    const line = firstOverlap(card, [...running, ...start], hot)?.line
    if (line) waits.set(card.id, line)
    else start.push(card)
  }
  return { start, waits }
}

/** The first of some cards that a card can't run beside, and the line it shows while it waits for that one. */
export const firstOverlap = <Other extends Schedulable>(
  card: Schedulable,
  others: readonly Other[],
  hot?: readonly string[],
): { readonly other: Other; readonly line: string } | undefined => {
  for (const other of others) {
    if (other.waitsFor?.has(card.id)) continue
    const shared = overlap(card.files, other.files, {
      hot,
      cautious: { a: card.cautious, b: other.cautious },
    })
    if (shared) return { other, line: waitReason(shared, other, card) }
  }
  return undefined
}

const waitReason = (
  shared: Overlap,
  other: Pick<Schedulable, 'title'>,
  waiting: Pick<Schedulable, 'files'>,
): string => {
  if ('on' in shared) return `Waiting: touches ${lastPart(shared.on)}, which “${other.title}” is editing`
  return `Waiting: ${waiting.files?.length ? `“${other.title}”` : 'it'} lists no files, so it runs alone`
}

export type ParallelFacts = {
  /** The number set by hand; 0 or none means Auto. */
  readonly manual?: number | undefined
  /** How many agents take cards. */
  readonly agents: number
  readonly cpus: number
  readonly freeMemGb: number
  readonly nearUsageLimit: boolean
  /** Today's spend as a share of the daily budget. */
  readonly budgetUsed?: number | undefined
}

export type ParallelLimit = { readonly n: number; readonly reason: string }

const MOST_AT_ONCE = 6

/** How many cards may run at once, and what sets that limit. */
export const parallelLimit = (facts: ParallelFacts): ParallelLimit => {
  const { manual, agents, cpus, freeMemGb, nearUsageLimit, budgetUsed = 0 } = facts
  if (manual) return { n: Math.min(MOST_AT_ONCE, Math.max(1, Math.floor(manual))), reason: 'set by hand' }
  const { n, reason } = [
    { n: agents, reason: agents <= 1 ? 'one agent' : 'one card per agent' },
    { n: Math.floor(cpus / 2), reason: 'CPU cores' },
    { n: Math.floor(freeMemGb / 4), reason: 'free memory' },
    { n: nearUsageLimit ? 1 : Infinity, reason: 'near a usage limit' },
    { n: budgetUsed > 0.8 ? 1 : Infinity, reason: "over 80% of today's budget" },
    { n: MOST_AT_ONCE, reason: 'at most 6' },
  ].reduce((lowest, limit) => (limit.n < lowest.n ? limit : lowest))
  return { n: Math.max(1, n), reason }
}
