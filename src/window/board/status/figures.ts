/** What a card spent, in words. Next to nothing is left unsaid. */
import { shortDollars, spentWords } from '../../../shared/basics/dollars'
import type { CardSpend } from '../../../shared/board/board'

const HALF_A_CENT = 0.005

export const money = (usd = 0): string => (usd < HALF_A_CENT ? '' : shortDollars(usd))

/** What a card has cost; "$0" when nothing. */
export const spentOn = ({ usd = 0, unpriced }: CardSpend = {}): string =>
  spentWords(usd, unpriced, known => money(known) || '$0')

export const tokens = (count = 0): string => {
  if (!count) return ''
  return count >= 1e6 ? `${(count / 1e6).toFixed(1)}M tokens` : `${Math.round(count / 1000)}k tokens`
}
