/** "$1.50". */
export const dollars = (usd: number): string => `$${usd.toFixed(2)}`
