/*
 * Adds up the estimates of a plan's cards and joins the totals into one short line. A missing
 * estimate counts as zero, and a total of zero leaves its figure out.
 */
import type { SprintPlan } from '../../../shared/agents/proposals'
import { dollars } from '../../../shared/basics/dollars'
import { sum } from '../../../shared/basics/lists'
import { plural } from '../../../shared/basics/words'

/** "2 cards, ~$3.50, ~1.3 h". */
export const planFigures = ({ cards }: SprintPlan): string => {
  const usd = sum(cards.map(({ estimateUsd }) => estimateUsd ?? 0))
  // Shown in tenths of an hour: 69 minutes divided by 6 is 11.5, which rounds to 12 and reads
  // "1.2".
  const minutes = sum(cards.map(({ estimateMinutes }) => estimateMinutes ?? 0))
  // `toFixed` alone would take 1.15 down.
  const hours = (Math.round(minutes / 6) / 10).toFixed(1)
  return [plural(cards.length), usd > 0 && `~${dollars(usd)}`, minutes > 0 && `~${hours} h`]
    .filter(Boolean)
    .join(', ')
}
