/** How amounts of money are written. */

/** "$1.50". */
export const dollars = (usd: number): string => `$${usd.toFixed(2)}`

/** What something has cost. Where some of it was done by a model without a known price, the known dollars are the least. */
export const spentWords = (usd: number, isUnpriced = false, words = dollars): string => {
  if (!isUnpriced) return words(usd)
  return usd >= 0.005 ? `at least ${words(usd)}` : 'no price known'
}

/** "$1.50" and "$12": from ten dollars on, cents say nothing. */
export const shortDollars = (usd: number): string => (usd < 10 ? dollars(usd) : `$${usd.toFixed(0)}`)

/** "$1.50" and "$5": a cap as somebody would write it. */
export const capDollars = (usd: number): string => (Number.isInteger(usd) ? `$${usd}` : dollars(usd))
