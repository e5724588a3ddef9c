/** Autopilot: the run that plans the board's cards and works through them. A project has one. */
import type { Timestamp } from '../basics/timestamp'
import type { SplitSuggestion } from './consolidation'

/** What a card may need from the person before or while it runs. */
export const AUTOPILOT_NEEDS = ['sign-in', 'secret', 'payment', 'manual', 'decision', 'outside'] as const

export type AutopilotNeed = (typeof AUTOPILOT_NEEDS)[number]

export type AutopilotStatus =
  | 'idle'
  | 'planning'
  /** The plan is a draft that waits for the person. */
  | 'awaiting'
  | 'running'
  /** All that is left waits for the person. */
  | 'waiting'
  | 'paused'
  | 'checkpoint'
  | 'finished'

/** Where the run stops to show what it did. */
export type CheckpointMode = 'phase' | 'card' | 'none'

/** The project's run. All amounts are in dollars. */
export type AutopilotRun = {
  readonly status: AutopilotStatus
  /** In run order. */
  readonly plan: readonly PlanEntry[]
  /** The phases of the plan, in order. */
  readonly sprints?: readonly RunPhase[]
  readonly planning?: PlanningProgress
  /** Cards added later are being planned. */
  readonly updating?: boolean
  /** Backlog cards to plan together with To do. */
  readonly include?: readonly string[]
  /** Start without showing the plan first. */
  readonly runWhenPlanned?: true
  /** Every card the plan covers. */
  readonly plannedCardIds?: readonly string[]
  /** To do cards it doesn't cover yet. */
  readonly newCards?: readonly string[]
  readonly merges?: readonly PlanMerge[]
  readonly bundles?: readonly PlanBundle[]
  readonly splits?: readonly PlanSplit[]
  /** A plan made anew that waits for the person, as a proposal. */
  readonly proposalId?: string
  /** Cards that hadn't started when an earlier run was stopped. Only the person starts them. */
  readonly heldBack?: readonly string[]

  /** What the chosen cards should cost. */
  readonly estimateUsd?: number
  /** The spending cap; none when absent. */
  readonly budgetUsd?: number
  /** The person set the cap, so it no longer follows the budgets of the chosen phases. */
  readonly capEdited?: boolean
  readonly pausedAtCap?: boolean
  /** How many cards may run at once, and why. */
  readonly parallel?: { readonly n: number; readonly reason: string }

  readonly startedAt?: Timestamp
  readonly finishedAt?: Timestamp
  /** "phase" when absent. */
  readonly checkpointMode?: CheckpointMode
  /** Present only while the run is stopped to show it. */
  readonly checkpoint?: CheckpointResult
  /** Done cards that were shown, or were done before the run. */
  readonly checked?: readonly string[]
  /** Oldest first. */
  readonly decisions?: readonly AutopilotDecision[]
  readonly account?: AccountPause
  /** What holds the run up, most cards held first. */
  readonly blockers?: readonly Blocker[]
  readonly summary?: RunSummary
  /** Ended runs, newest first. */
  readonly history?: readonly RunRecord[]
}

/** One card of the plan. */
export type PlanEntry = {
  readonly cardId: string
  /** The phase it belongs to. */
  readonly sprintId: string
  /** Whether it runs by itself or waits for the person. */
  readonly tag: 'auto' | 'needs-you'
  readonly need?: AutopilotNeed
  /** Why it needs the person, or what the check of an automatic card found. */
  readonly reason?: string
  readonly agentId?: string
  readonly estimateUsd?: number
  /** Cards that must be done first. */
  readonly after?: readonly string[]
  /** What the card had cost when it joined the run. */
  readonly startUsd?: number
  /** What else counts for it in the run: its cost before it was deleted, or that of the card whose place it took. */
  readonly earlierUsd?: number

  /** False once the person unticked it. */
  readonly selected?: boolean
  /** Why the selection keeps it from running. */
  readonly excluded?: string
  /** Set aside because it was unticked. */
  readonly unchecked?: true
  /** Why it was set aside. */
  readonly skipped?: string
  /** The card it needs and was set aside with; it comes back once that one clears. */
  readonly skippedBy?: string
  /** The person chose to skip it. */
  readonly skippedByChoice?: true
  readonly mergedInto?: string

  /** Why it was given up after its retry. */
  readonly failed?: string
  readonly failedAt?: Timestamp
  /** The one automatic retry after an error was used. */
  readonly retries?: 1
  /** The one extra go after it ran out of turns, or went in circles, was used. */
  readonly turnRetries?: 1
  /** Why it sits in Doing while nothing in the run moves. */
  readonly stalled?: string
  /** The card whose new approach has the lead check the plan again. */
  readonly heldBy?: string
}

/** A group of cards that run before the next group opens. It is no sprint of the board. */
export type RunPhase = {
  readonly id: string
  readonly goal: string
  readonly estimateUsd: number
  readonly budgetUsd?: number
  readonly selected: boolean
  readonly cardIds: readonly string[]
  /** The person has looked at it. */
  readonly viewed?: true
}

/** The planning under way, or the last one. */
export type PlanningProgress = {
  /** A first plan, or the placing of new cards. */
  readonly kind: 'plan' | 'update'
  readonly startedAt: Timestamp
  readonly steps: readonly PlanningStep[]
  readonly failed?: boolean
}

/** One step of the planning. */
export type PlanningStep = {
  readonly id: 'gather' | 'check' | 'duplicates' | 'flesh' | 'plan'
  readonly label: string
  readonly status: 'pending' | 'running' | 'done' | 'failed'
  /** A short result, shown beside the label. */
  readonly detail?: string
  readonly error?: string
}

/** What each step is called while it runs. */
export const STEP_LABELS: Readonly<Record<PlanningStep['id'], string>> = {
  gather: 'Gathering cards',
  check: 'Checking against done and in-progress work',
  duplicates: 'Finding duplicates',
  flesh: 'Fleshing out thin briefs',
  plan: 'Planning…',
}

/** Two cards of the plan that say the same. */
export type PlanMerge = {
  readonly keepId: string
  readonly dropId: string
  readonly reason: string
  readonly by: 'planner' | 'code'
  /** False once the person unticked it. */
  readonly selected?: boolean
}

/** Small cards that run in the first one's task. */
export type PlanBundle = {
  readonly id: string
  readonly cardIds: readonly string[]
  /** They run on their own after all. */
  readonly split?: true
}

/** A large card that the run would split. */
export type PlanSplit = SplitSuggestion & {
  /** Stands for what the card said when the split was made. */
  readonly read?: string
  /** False once the person unticked it. */
  readonly selected?: boolean
}

/** What the run shows when it stops. */
export type CheckpointResult = {
  readonly at: Timestamp
  readonly kind: 'card' | 'phase'
  /** The phase that is over. */
  readonly sprintId?: string
  readonly title: string
  readonly cards: readonly CheckpointCard[]
  /** What the run had cost by then, and its cap. */
  readonly spentUsd: number
  readonly capUsd?: number
  /** Once undone: how many files were put back. */
  readonly undone?: { readonly files: number; readonly note?: string }
  /** Why none of it can be undone. */
  readonly kept?: string
}

/** A done card, as a checkpoint shows it. */
type CheckpointCard = CardRef & {
  readonly outcome: string
  readonly files: readonly string[]
  readonly costUsd: number
}

/** A card as a run remembers it, whatever becomes of it later. */
export type CardRef = { readonly cardId: string; readonly title: string }

/** A question that the run answered for the person. */
export type AutopilotDecision = CardRef & {
  readonly id: string
  readonly question: string
  readonly answer: string
  readonly why: string
  /** It took the recommended option, or a model chose. */
  readonly by: 'recommended' | 'model'
  readonly at: Timestamp
  readonly undone?: true
  /** The person wants it answered this way from now on. */
  readonly kept?: true
}

/** The run is held for a sign-in or a usage limit. */
export type AccountPause = {
  readonly reason: string
  readonly at: Timestamp
  /** Only for a usage limit, which clears by itself. */
  readonly resumeAt?: Timestamp
  /** The programs whose accounts they are, unless it is Claude's alone. */
  readonly services?: readonly string[]
  /** Only these agents work by that account. The run goes on with all others. */
  readonly agentIds?: readonly string[]
  /** The model's service doesn't answer. `resumeAt` is then when that is looked at again. */
  readonly isUnreached?: true
  /** Each try was paid for and came to nothing, so the next is the person's. */
  readonly forPerson?: true | undefined
}

/** One cause that holds the run up, and what the person can do about it. */
export type Blocker = {
  /** "account", "budget", "card:<id>" or "replan:<the proposal's id>". */
  readonly id: string
  readonly kind:
    | 'account'
    | 'budget'
    | 'failed'
    | 'conflict'
    | 'out-of-turns'
    | 'question'
    | 'merge'
    | 'stuck'
    | 'review'
    | 'replan'
  readonly cardId?: string
  readonly title: string
  readonly reason: string
  readonly primary: BlockerFix
  readonly secondary: readonly BlockerFix[]
  /** How many cards wait on it, and which. */
  readonly unblocks: number
  readonly waiting: readonly CardRef[]
  /** For a usage limit. */
  readonly resumesAt?: Timestamp
  /** For a model's service that doesn't answer. */
  readonly isUnreached?: true
  /** For one that only the person has tried again. */
  readonly forPerson?: true
  /** For an account that has to be paid for first. */
  readonly needsCredit?: true
  /** For an account other than Claude's: it is connected where all AI services are. */
  readonly ofService?: true
  /** For a question: the answers on offer. */
  readonly options?: readonly string[]
  /** For one that an agent's turn waits with: the agent in whose chat it is answered. */
  readonly askerId?: string
  /** For a merge: the failed command's own words, and the project files in the way. */
  readonly detail?: string
  readonly files?: readonly string[]
}

/** One button of a blocker. */
export type BlockerFix = { readonly fix: BlockerFixKind; readonly label: string }

export type BlockerFixKind =
  | 'sign-in'
  | 'carry-on'
  | 'raise-budget'
  | 'approve'
  | 'answer'
  | 'skip'
  | 'save-edits'
  | 'try-again'
  /** Only leads to the proposal, which is decided in the lead's chat. */
  | 'see-replan'
  /** Only leads to the chat of the agent that asks. */
  | 'open-chat'

/** Where every card of the run stands. */
type RunOutcome = {
  readonly done: readonly CardRef[]
  /** With what each waits on the person for. */
  readonly waiting: readonly (CardRef & { readonly question: string })[]
  readonly skipped: readonly (CardRef & { readonly why: string })[]
  readonly costUsd: number
  /** Cards that joined the run while it ran. */
  readonly pulled?: readonly CardRef[]
  readonly decisions?: readonly AutopilotDecision[]
}

/** How the run went, or stands while it waits on the person. */
export type RunSummary = RunOutcome & {
  readonly at: Timestamp
  readonly interim?: true
}

/** A run that ended. */
export type RunRecord = RunOutcome & {
  readonly id: string
  readonly startedAt: Timestamp
  readonly finishedAt: Timestamp
  readonly durationMs: number
  /** The goals of its phases. */
  readonly sprints: readonly string[]
  readonly capUsd?: number
  /** The person stopped it. */
  readonly stopped?: boolean
}
