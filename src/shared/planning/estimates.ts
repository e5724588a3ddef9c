/** What cards should cost once those that run as one piece of work are counted as such. */
import { sum } from '../basics/lists'
import { roundToCents } from '../basics/roundToCents'
import type { BoardCard } from '../board/board'
import { activeBundles, type BundledRun } from './bundles'
import { mergedAway } from './merges'

/** The share of each further card's cost that is saved: its own start, and the files that were read already. */
const BUNDLE_SAVING = 0.25

/** How many cards of a plan will run, and for how much. */
export const planEstimate = (run: BundledRun): { readonly count: number; readonly usd: number } => {
  const dropped = mergedAway(run)
  const live = run.plan.filter(
    ({ cardId, excluded, skipped }) => !excluded && !skipped && !dropped.has(cardId),
  )
  const costs = new Map(live.map(({ cardId, estimateUsd = 0 }) => [cardId, estimateUsd]))
  const savings = activeBundles(run).map(({ cardIds }) => savingOf(cardIds.map(id => costs.get(id) ?? 0)))
  return { count: live.length, usd: roundToCents(sum([...costs.values()]) - sum(savings)) }
}

/** What merging cards saves when nobody said; unknown where they have no estimates. */
export const codeSaving = (cards: readonly Pick<BoardCard, 'estimate'>[]): number | undefined => {
  const costs = cards.map(({ estimate }) => estimate?.usd ?? 0)
  return sum(costs) ? roundToCents(savingOf(costs)) : undefined
}

const savingOf = (costs: readonly number[]): number => BUNDLE_SAVING * (sum(costs) - Math.max(...costs))
