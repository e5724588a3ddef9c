import type { Timestamp } from '../../shared/basics/timestamp'

/** A moment as a file's name can have it on every system. */
export const timeInName = (at: Timestamp = Date.now()): string =>
  new Date(at).toISOString().replaceAll(/[:.]/g, '-')
