/** Which finished jobs of the Focused view get a second look. */
import type { Trust } from '../agents/agents'
import type { BoardCard } from '../board/board'

type Job = Pick<BoardCard, 'sensitive' | 'stakes' | 'unsure'>

/** How many of a new hire's jobs the owner approves before its routine work is trusted. */
export const SETTLED_AFTER = 3

/** The share of ordinary jobs that are checked for no reason of their own. */
const SPOT_CHECKS = 0.2

/** Why a job goes to its checker, if it does. `spot` is a random number from 0 up to 1. */
export const needsCheck = (
  job: Job,
  settling: boolean,
  spot: number,
): 'high' | 'unsure' | 'settling' | 'spot' | undefined => {
  const stakes = stakesOf(job)
  if (stakes !== 'normal') return stakes === 'high' ? 'high' : undefined
  if (job.unsure?.trim()) return 'unsure'
  if (settling) return 'settling'
  return spot < SPOT_CHECKS ? 'spot' : undefined
}

const stakesOf = ({ sensitive, stakes = 'normal' }: Job): NonNullable<Job['stakes']> =>
  sensitive ? 'high' : stakes

/** Whether the owner still sees each of a hire's jobs. */
export const stillSettling = ({ clean, mode }: Trust = { clean: 0 }): boolean =>
  mode ? mode === 'always' : clean < SETTLED_AFTER

/** How far a hire has come, as long as the owner leaves it to the count. */
export const settlingLine = ({ clean, mode }: Trust): string | undefined =>
  mode || clean >= SETTLED_AFTER ? undefined : `Settling in, ${clean} of ${SETTLED_AFTER}`
