import { hashOf } from './hashOf'

/** A moment, in milliseconds since the epoch. */
export type Timestamp = number

const SPREAD_MS = 1000

/**
 * The time of a version that replaces one of `before`, which a computer whose clock is ahead may have written. Versions pass
 * for the same when their times are, so each gets its own, also when two computers replace one and the same.
 */
export const justAfter = (before: Timestamp, version: unknown): Timestamp =>
  before + 1 + (hashOf(JSON.stringify(version)) % SPREAD_MS)

/** Whether a moment lies less than so long ago. One that is yet to come was noted while the clock ran ahead. */
export const isRecent = (at: Timestamp | undefined, ms: number, now: Timestamp = Date.now()): boolean =>
  at !== undefined && at <= now && now - at < ms
