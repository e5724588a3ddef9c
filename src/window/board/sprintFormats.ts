/** Money and time as the views of sprints and cards write them. */
import { shortDollars } from '../../shared/basics/dollars'

export const money = (usd: number | undefined): string => (usd === undefined ? '' : shortDollars(usd))

export const minutes = (count: number | undefined): string => {
  if (count === undefined) return ''
  return count < 60 ? `${Math.round(count)} min` : `${(count / 60).toFixed(1)} h`
}
