/** How much of a limit is used, in the words of the Advanced view. */
import { HOUR, MINUTE } from '../basics/durations'
import type { Timestamp } from '../basics/timestamp'

export type UsageLevel = 'ok' | 'warn' | 'crit'

export const level = (percentUsed: number): UsageLevel =>
  percentUsed >= 95 ? 'crit' : percentUsed >= 80 ? 'warn' : 'ok'

/** "resets in 3h 12m"; empty without a time. */
export const resetsIn = (resetsAt: string | undefined, now: Timestamp = Date.now()): string => {
  if (!resetsAt) return ''
  const left = Date.parse(resetsAt) - now
  if (!(left > 0)) return 'resets soon'
  const [hours, minutes] = [Math.floor(left / HOUR), Math.floor((left % HOUR) / MINUTE)]
  if (hours >= 48) return `resets in ${Math.round(hours / 24)} days`
  return hours ? `resets in ${hours}h ${minutes}m` : `resets in ${minutes}m`
}
