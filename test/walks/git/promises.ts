/** What holds for everybody's work, whatever comes. */
import type { Vow } from '../core/walk'
import { FINISHED, KEPT, NO_CONFLICT, OWN, SEEN, SHARED, STAYS_OUT, TOLD, type Workshop } from './workshop'

/**
 * `take` hands over a promise's breaches and drops them, so a breach is told once, under the
 * sentence it was filed with.
 */
const byJournal = (says: string): Vow<Workshop> => ({ says, broken: shop => shop.take(says) })

export const PROMISES: readonly Vow<Workshop>[] = [
  KEPT,
  OWN,
  FINISHED,
  STAYS_OUT,
  SEEN,
  SHARED,
  TOLD,
  NO_CONFLICT,
].map(byJournal)
