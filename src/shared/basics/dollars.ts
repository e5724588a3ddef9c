/** How amounts of money are written. */

/** "$1.50". */
export const dollars = (usd: number): string => `$${usd.toFixed(2)}`

/** "$1.50" and "$12": from ten dollars on, cents say nothing. */
export const shortDollars = (usd: number): string => (usd < 10 ? dollars(usd) : `$${usd.toFixed(0)}`)

/** "$1.50" and "$5": a cap as somebody would write it. */
export const capDollars = (usd: number): string => (Number.isInteger(usd) ? `$${usd}` : dollars(usd))
