import { hashOf } from './hashOf'

/** A moment, in milliseconds since the epoch. */
export type Timestamp = number

const MOST_SPREAD_MS = 1000

/**
 * The time of a version that replaces one of `before`. Versions pass for the same when their times are, and the computer that
 * wrote that one may have a clock that is ahead. So each gets its own then, also when two computers replace one and the same.
 * What changes several times within a moment stays close to the clock: another computer's next change is newer.
 */
export const justAfter = (before: Timestamp, version: unknown): Timestamp => {
  const spread = Math.min(Math.floor((before - Date.now()) / 10), MOST_SPREAD_MS)
  return before + 1 + (spread > 1 ? hashOf(JSON.stringify(version)) % spread : 0)
}

/** Whether a moment lies less than so long ago. One that is yet to come was noted while the clock ran ahead. */
export const isRecent = (at: Timestamp | undefined, ms: number, now: Timestamp = Date.now()): boolean =>
  at !== undefined && at <= now && now - at < ms
