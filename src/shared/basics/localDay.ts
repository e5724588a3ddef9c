import { DAY } from './durations'
import type { Timestamp } from './timestamp'

/** The day of a moment where this computer is, as YYYY-MM-DD. */
export const localDay = (at: Timestamp): string => {
  const date = new Date(at)
  const twoDigits = (part: number) => String(part).padStart(2, '0')
  return [date.getFullYear(), twoDigits(date.getMonth() + 1), twoDigits(date.getDate())].join('-')
}

/** Today, by which a day's spending is counted. */
export const today = (): string => localDay(Date.now())

/** This month, as YYYY-MM. */
export const month = (): string => today().slice(0, 7)

/** How many midnights lie between a moment and now, also where the clocks were changed meanwhile. */
export const daysAgo = (at: Timestamp, now: Timestamp): number =>
  Math.round((midnight(now) - midnight(at)) / DAY)

const midnight = (at: Timestamp): number => new Date(at).setHours(0, 0, 0, 0)
