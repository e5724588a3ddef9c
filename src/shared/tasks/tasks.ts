/** Tasks: the runs of work that agents do, and the inbox of those that ended. */
import type { TaskEscalation } from '../accounts/ladder'
import type { Timestamp } from '../basics/timestamp'
import type { BoardColumn } from '../board/board'
import type { BriefSections, JobTraits } from '../board/jobs'

export type { PermissionRequest, StepRisk } from '../permissions/permissions'

export type TaskStatus =
  /** A draft that waits for the person's choice. */
  | 'proposed'
  /** On the board without running; starting its card runs this same task. */
  | 'carded'
  | 'queued'
  | 'running'
  /** Parked until other cards are done. */
  | 'waiting'
  /** Parked until the person answers its card. */
  | 'input'
  | 'done'
  | 'failed'
  /** Dismissed, closed or removed before it ran. */
  | 'declined'
  /** Replaced by a new run of its card. */
  | 'superseded'

/** Whether a task has started, or is about to start behind its agent's current work. */
export const isActiveTask = (status: TaskStatus | undefined): boolean =>
  status === 'running' || status === 'queued'

/** The lead's proposals, and those that were put on the board. Either runs with its card's brief of that moment. */
const DRAFT_STATUSES: ReadonlySet<TaskStatus | undefined> = new Set(['proposed', 'carded'])

export const isDraft = (status: TaskStatus | undefined): boolean => DRAFT_STATUSES.has(status)

/** The column that a task's status puts its card in. Finished work waits in Review for the person. */
export const columnForTask = (status: TaskStatus): BoardColumn => {
  if (status === 'done') return 'review'
  return isActiveTask(status) || status === 'waiting' || status === 'input' ? 'doing' : 'todo'
}

/** The person also by moving its card away, sending it back or skipping it. */
type EndedBy = 'person' | 'itself'

/** One piece of work for one agent. Plans are named by the runtime they pay for. */
export type Task = BriefSections &
  JobTraits & {
    readonly id: string
    readonly agentId: string
    /** Who proposed or handed out the work; the lead when absent. */
    readonly fromId?: string
    readonly title: string
    /** What the agent is given, in Markdown. The person reads it too. */
    readonly brief: string
    /** What only the agent is told with it. */
    readonly forAgent?: string
    /** Cards, or drafts by their task's id, that must be done first. */
    readonly after?: readonly string[]
    /** The choice its proposer suggests to the person. */
    readonly suggest?: 'run' | 'todo' | 'backlog'
    /** The board card it took over, such as one handed to the lead to plan. */
    readonly cardId?: string

    readonly status: TaskStatus
    readonly createdAt: Timestamp
    readonly updatedAt: Timestamp
    /** When it ended well. */
    readonly finishedAt?: Timestamp
    /** The report of a finished run, or why it stopped. */
    readonly result?: string
    /** Who ended one that failed. Earlier versions only had its words. */
    readonly endedBy?: EndedBy | undefined
    /** Project-relative paths. */
    readonly changedFiles?: readonly string[]
    /** Those that its commands wrote, such as a spreadsheet: see `noteWritten`. Project-relative, too. */
    readonly madeFiles?: readonly string[]
    /** Where its card ended up, in words. */
    readonly outcome?: { readonly column: BoardColumn; readonly note: string }
    /** Paused so that another task could run first. */
    readonly paused?: true
    /** Its place among the agent's queued tasks; 1 runs next. */
    readonly queuePos?: number
    /** The line that says what it is doing now; never kept across a restart. */
    readonly step?: string
    /** Why its turn can't run yet, though it is next. Never kept either. */
    readonly waitsFor?: string

    readonly costUsd?: number
    /** Some of its tokens have no known price, and aren't in its cost. */
    readonly unpriced?: true | undefined
    readonly tokens?: number
    /** The plan its turns run on, and those it was moved off. */
    readonly plan?: string
    readonly planExclude?: readonly string[]
    /** The plan of its last good turn, when the person has more than one. */
    readonly donePlan?: string
    /** What its agent was to hear in turns that never ran; its next turn begins with that. */
    readonly unheard?: readonly string[]
    /** What it had asked the person when they stopped it. */
    readonly unanswered?: string
    /** What the person added while its agent worked. A new session hasn't heard it. */
    readonly added?: readonly string[]
    /** Its next turn starts a new agent session. */
    readonly freshSession?: true
    /** The session that it runs in, where that isn't its agent's chat. */
    readonly session?: string | undefined
    /** The checkout that it worked in has gone, so its next turn needs a new one. */
    readonly needsCheckout?: true
    /** Its card had been done before, here or by a teammate, and whoever started it again knew that. */
    readonly isAgain?: true
    /** The card that a replaced run belonged to, or one whose card was deleted. */
    readonly runOf?: string
    /** What started a job that the owner had already agreed to. */
    readonly startedBy?: 'plan' | 'rhythm' | 'suggestion' | 'next'
    /** The standing job it runs for. */
    readonly routineId?: string
    /** Earlier failed or replaced runs of its card, folded into this record. */
    readonly folded?: { readonly count: number; readonly since: Timestamp; readonly costUsd: number }

    /** The model turns used so far, and their count when the current block of turns began. */
    readonly turnsUsed?: number
    readonly turnsFrom?: number
    /** Blocks it was granted without asking anyone. */
    readonly autoBlocks?: number
    readonly checkedIn?: boolean
    readonly block?: TaskBlock
    readonly blockProgress?: boolean
    /** Agent turns in a row that got nowhere. */
    readonly idleTurns?: number

    /** Tool calls the person allowed once, each as the tool's name, a space and its input as JSON. */
    readonly allowOnce?: readonly string[]
    /** The last call that stopped for the person, in the same form. */
    readonly blockedCall?: string
    /** Its agent's last report, while the finished work waits for the person's yes before any of it runs. */
    readonly heldReport?: string
    /** The agent's questions that the manager has had. One that is asked again goes to the owner. */
    readonly managerTried?: readonly string[]
    /** The person answered while the agent was still in a turn. */
    readonly answeredMidTurn?: true
    readonly escalation?: TaskEscalation
    /** The cost from which its own budget counts. */
    readonly budgetFrom?: number
    readonly checks?: TaskChecks
    /** The agent declared the work finished. */
    readonly endedDone?: boolean
    /** Why the person's last wish to undo it came to nothing. */
    readonly keptWhy?: string
  }

/** What a task did in its current block of turns; each count is absent until it is first raised. */
export type TaskBlock = {
  /** Tool calls that came back. */
  readonly calls?: number
  /** Of those, calls that brought something new. */
  readonly fresh?: number
  /** Checks whose result changed. */
  readonly checks?: number
  /** New files outside the project. */
  readonly outputs?: number
  readonly notes?: number
  readonly files?: number
  readonly commit?: boolean
}

/** The last run of the project's checks for a task. */
export type TaskChecks = {
  readonly ok: boolean
  readonly output: string
  readonly command: string
  readonly at: Timestamp
  /** 1 for the task's first run. */
  readonly attempt: number
  readonly running?: true
  /** They fail in the same way without the task's work. */
  readonly isOld?: true
}

/** A task that ended and that the person hasn't seen yet. */
export type InboxItem = {
  readonly id: string
  readonly at: Timestamp
  readonly taskId: string
  readonly cardId?: string
  readonly title: string
  readonly agentId: string
  readonly ok: boolean
  readonly endedBy?: EndedBy | undefined
  /** The first line of its report. */
  readonly summary: string
}
