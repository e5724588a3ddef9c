/** Money and time as the views of sprints and cards write them. */

/** From so many dollars on, cents say nothing. */
const WHOLE_DOLLARS = 10

export const money = (usd: number | undefined): string =>
  usd === undefined ? '' : `$${usd.toFixed(usd < WHOLE_DOLLARS ? 2 : 0)}`

export const minutes = (count: number | undefined): string => {
  if (count === undefined) return ''
  return count < 60 ? `${Math.round(count)} min` : `${(count / 60).toFixed(1)} h`
}
