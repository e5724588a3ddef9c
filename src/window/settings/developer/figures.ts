/** How the developer's figures are written. */
import type { UsageSummaryRow } from '../../../shared/channels/dev'

/** A single call costs a fraction of a cent. */
export const usd = (amount: number): string => `$${amount.toFixed(amount < 1 ? 4 : 2)}`

export const num = (count: number): string => count.toLocaleString()

/** "+2.5%"; nothing to compare gives "–". */
export const percentOff = (percent: number | null): string => {
  if (percent === null) return '–'
  // What rounds to nothing has no minus.
  const shown = Number(percent.toFixed(1))
  return `${shown >= 0 ? '+' : ''}${shown.toFixed(1)}%`
}

export const unpricedTip = ({ unpricedTokens }: UsageSummaryRow): string | undefined =>
  unpricedTokens > 0 ? `${num(unpricedTokens)} tokens with no price in the table` : undefined
