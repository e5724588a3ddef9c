/** What the manager's drive remembers across restarts. */
import { HOUR } from '../../../shared/basics/durations'
import { isRecent, type Timestamp } from '../../../shared/basics/timestamp'
import type { TeamIdeas } from '../../../shared/focused/teamIdeas'

export type DriveState = {
  /** Since when the owner has had the business on screen in the Focused view. A switch of the view ends that. */
  readonly seenAt?: Timestamp | undefined
  /** When a planning turn was last asked for. */
  readonly planAskedAt?: Timestamp
  /** When a setup was last applied, and the last one that a plan was asked for. */
  readonly setupAt?: Timestamp
  readonly setupFor?: string
  /** That plan isn't there yet, and its turn hasn't ended. */
  readonly planningSetup?: true
  /** The finished cards that had their chance of a follow-on, the latest last. */
  readonly followed?: readonly string[]
  /** When the last hour's follow-on turns were asked for. */
  readonly followOns?: readonly Timestamp[]
  readonly teamIdeas?: TeamIdeas
}

export type Learning = {
  /** The day, as YYYY-MM-DD, its automatic turns, and the count at which they pause. */
  readonly autoDay?: string
  readonly autoCount?: number
  readonly autoAllowed?: number
  /** When the drive first ran in this project. */
  readonly since?: Timestamp
  /** When the last hour's corrections went to the manager, and those held back, oldest first. */
  readonly lessonTurns?: readonly Timestamp[]
  readonly pending?: readonly Correction[]
  /** When the week that the next look-back is about began, and when one was last asked for that hasn't come. */
  readonly lookBackAt?: Timestamp
  readonly lookBackAskedAt?: Timestamp | undefined
}

/** The owner put something right while no agent was there to hear it. */
export type Correction = {
  /** The hire whose work it was. */
  readonly agentId?: string
  /** The owner's words. */
  readonly said: string
  /** What happened, in a line. It stands beside the lesson as its origin. */
  readonly what: string
  /** The chat that says so when a lesson comes of it. */
  readonly chatId?: string
}

/** Those of some times that count toward a limit for each hour. */
export const inLastHour = (times: readonly Timestamp[] = []): readonly Timestamp[] =>
  times.filter(at => isRecent(at, HOUR))
