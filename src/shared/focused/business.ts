/** The business as the Focused view runs it: its teams, their standing jobs, the week and what's next. */
import type { Lesson } from '../agents/lessons'
import type { Timestamp } from '../basics/timestamp'
import type { JobSize } from '../board/jobs'

export type { Lesson } from '../agents/lessons'

/** One team of the business. */
export type Area = {
  readonly id: string
  readonly name: string
  /** One sentence. */
  readonly covers: string
  /** The names the owner gave, such as their clients. */
  readonly items?: readonly string[]
  /** What the team needs to know. */
  readonly knows?: string
  readonly leadId?: string
  readonly routines?: readonly Routine[]
  readonly lessons?: readonly Lesson[]
}

/** Of what a team needs to know, so many characters are kept. */
export const LONGEST_KNOWS = 4000

/** The days of the week, Sunday first as in the platform's calendar. */
export const DAY_IDS = ['sun', 'mon', 'tue', 'wed', 'thu', 'fri', 'sat'] as const

type DayId = (typeof DAY_IDS)[number]

/** How often a job comes back. */
export type Rhythm = {
  readonly every: 'day' | 'weekday' | 'week' | 'month'
  /** For "week". */
  readonly days?: readonly DayId[]
  /** For "week" without days: how many days a week, 1 to 7. */
  readonly times?: number
}

/** A standing job of a team. */
export type Routine = Rhythm & {
  readonly id: string
  readonly title: string
  readonly brief: string
  /** Who does it; the team's lead once that agent is gone. */
  readonly hireId: string
  readonly nextAt: Timestamp
  readonly lastAt?: Timestamp
  readonly paused?: true
}

/** A job that a standing job started. */
export type RhythmRun = { readonly title: string; readonly agentId: string; readonly at: Timestamp }

/** The manager's plan for the week. */
export type WeekPlan = {
  readonly id: string
  readonly rows: readonly WeekRow[]
  readonly choices: readonly WeekChoice[]
  readonly createdAt: Timestamp
  /** "open" waits for the owner's Start. */
  readonly status: 'open' | 'started'
  readonly startedAt?: Timestamp
}

/** One job of the week. */
export type WeekRow = {
  readonly id: string
  readonly hireId: string
  /** The team it is for. */
  readonly areaId?: string
  readonly title: string
  readonly brief: string
  readonly size?: JobSize
  /** The quick first job of the business's first plan. */
  readonly quick?: true
  readonly rhythm?: Rhythm
  /** The standing job's name when it comes back. */
  readonly repeatAs?: string
  /** A tool that would make it better, in a line. */
  readonly better?: string
}

/** A question the owner answers with one tap. */
export type WeekChoice = {
  readonly id: string
  readonly text: string
  readonly options: readonly { readonly label: string; readonly rhythm?: Rhythm }[]
  /** The label of the manager's pick. */
  readonly recommended: string
  /** The row whose rhythm it sets. */
  readonly rowId?: string
}

/** A job that could come next. */
export type Suggestion = {
  readonly id: string
  readonly title: string
  readonly brief: string
  readonly areaId?: string
  readonly at: Timestamp
}

/** The manager's first words to the owner. */
export type Welcome = { readonly text: string; readonly at: Timestamp; readonly seen?: boolean }
