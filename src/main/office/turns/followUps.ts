/** What follows a turn, by how it ended. */
import type { Park } from '../agents/liveAgent'

/** How a turn ended. */
export type TurnEnd = {
  readonly ok: boolean
  /** The plan that refused every model it offers. */
  readonly refused?: string | undefined
  /** The model's service didn't answer, and the turn runs again by itself. */
  readonly unreached?: boolean
  /** A turn without a task came to a limit, and goes on once a plan can take it. */
  readonly waits?: boolean
  /** Set for a turn of a task. */
  readonly task?: {
    /** The person put another task first. */
    readonly paused: boolean
    /** It waits already: for the person, for other cards, or in the queue with the person's answer. */
    readonly parked: boolean
    /** What the turn decided to stop for. */
    readonly park?: Park | undefined
    /** Its plan is used up. */
    readonly limited: boolean
  }
}

export type FollowUp =
  | 'retry elsewhere'
  | 'try later'
  | 'wait for a plan'
  | 'carry on elsewhere'
  | 'park'
  | 'wait for files'
  | 'finish'

/** The steps to try, in order, until one does it. */
export const followUps = ({ ok, refused, unreached, waits, task }: TurnEnd): readonly FollowUp[] => {
  if (task?.paused) return []
  const first = refused ? (['retry elsewhere'] as const) : []
  if (!task && unreached && !ok) return ['try later']
  if (!task && waits && !ok) return [...first, 'wait for a plan']
  if (!task || task.parked) return first
  if (task.park) return [...first, 'park']
  if (unreached && !ok) return ['try later']
  // A job that is done stays done, whatever its plan says meanwhile.
  if (task.limited && !ok) return [...first, 'carry on elsewhere', 'park']
  return ok ? [...first, 'wait for files', 'finish'] : [...first, 'finish']
}

/** Whether a failure that the turn threw needs a word in the chat; otherwise what follows says it all. */
export const needsNote = ({ refused, unreached, waits, task }: TurnEnd): boolean =>
  !refused && !unreached && !waits && !(task && (task.paused || task.parked || task.park || task.limited))
