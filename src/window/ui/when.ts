import { daysAgo } from '../../shared/basics/localDay'
import type { Timestamp } from '../../shared/basics/timestamp'
import { clockTime } from './format'

/** A time among others of several days: "9:25 AM", "Yesterday 9:25 AM" or "Dec 14, 9:25 AM". */
export const when = (at: Timestamp, now: Timestamp): string => {
  const days = daysAgo(at, now)
  if (days === 0) return clockTime(at)
  if (days === 1) return `Yesterday ${clockTime(at)}`
  return `${new Date(at).toLocaleDateString('en-US', { month: 'short', day: 'numeric' })}, ${clockTime(at)}`
}
