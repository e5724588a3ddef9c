/** A moment, in milliseconds since the epoch. */
export type Timestamp = number

/** Whether a moment lies less than so long ago. One that is yet to come was noted while the clock ran ahead. */
export const isRecent = (at: Timestamp | undefined, ms: number, now: Timestamp = Date.now()): boolean =>
  at !== undefined && at <= now && now - at < ms
