/** The board: its columns, its cards, and the choices of a card that is parked for the person. */
import type { ModelFamily } from '../accounts/ladder'
import type { Timestamp } from '../basics/timestamp'
import type { PermissionRequest } from '../permissions/permissions'
import type { BriefSections, JobTraits } from './jobs'
import type { WorkReport } from './workReport'

/** The columns, left to right. */
export const BOARD_COLUMNS = [
  { id: 'backlog', title: 'Backlog' },
  { id: 'todo', title: 'To do' },
  { id: 'doing', title: 'Doing' },
  { id: 'review', title: 'Review' },
  { id: 'done', title: 'Done' },
] as const

export type BoardColumn = (typeof BOARD_COLUMNS)[number]['id']

/** Whether the cards of a column are yet to be worked on. */
export const isUnstartedColumn = (column: BoardColumn): boolean => column === 'todo' || column === 'backlog'

/** Whether the work on a column's cards is finished. */
export const isFinishedColumn = (column: BoardColumn): boolean => column === 'review' || column === 'done'

/** Whether a card's work has begun, here or on a teammate's computer. One in Doing may have nobody on it yet. */
export const hasBegun = ({ column, taskId }: Pick<BoardCard, 'column' | 'taskId'>): boolean =>
  isFinishedColumn(column) || (column === 'doing' && taskId !== undefined)

/** Whether other cards have taken over a card's work, by a merge or a split. It is closed, and yet not done. */
export const wasReplaced = ({
  mergedInto,
  splitInto,
}: Pick<BoardCard, 'mergedInto' | 'splitInto'>): boolean =>
  mergedInto !== undefined || Boolean(splitInto?.length)

/** What the owner answered to a question about a card. Older ones have no time. */
type OwnerAnswer = { readonly question: string; readonly answer: string; readonly at?: Timestamp }

/**
 * One card. An assignee is an agent's id, "me" (the person at this computer) or "person:<name>"; a
 * reviewer is "agent" (whoever reviews), "agent:<id>" or "person:<name>".
 */
export type BoardCard = BriefSections &
  JobTraits & {
    readonly id: string
    readonly title: string
    /** The brief in Markdown. It is built from the sections when the card has a problem and a solution. */
    readonly description: string
    /** A drafted brief that waits to be accepted or dropped. */
    readonly draftBrief?: BriefSections
    /** The card's own text from before an accepted draft replaced it. */
    readonly originalNote?: string

    readonly column: BoardColumn
    /** The place within the column, 0 first. */
    readonly order: number
    /** None means the general board. */
    readonly sprintId?: string
    /** The card whose branch this one shares and lands with. */
    readonly parentId?: string
    /** Cards, or drafts by their task's id, that must be done first. */
    readonly blockedBy?: readonly string[]
    /** On the first card of a planned bundle: the cards that will run inside its task. */
    readonly runsWith?: readonly string[]
    /** On the other cards of a started bundle: the card whose task does their work. */
    readonly bundledWith?: string
    readonly mergedFrom?: readonly string[]
    readonly mergedInto?: string
    readonly splitFrom?: string
    readonly splitInto?: readonly string[]

    /** The person responsible for it: "me" or "person:<name>". Older cards name them as the assignee. */
    readonly owner?: string
    readonly assignee?: string
    /** None means the project's default reviewer. */
    readonly reviewer?: string
    /** "me", an agent's id, or a teammate as "person:<name>". */
    readonly createdBy?: string
    /** The account of the person whose agent wrote it, in a project that a team shares. */
    readonly plannedBy?: string
    /** The lead is picking who works it. */
    readonly assigning?: true
    /** In words, that the lead put nobody on it when it was started, and why. */
    readonly unassigned?: string
    /** It was started without waiting for other cards, and still gets its brief or someone to work it. */
    readonly startAnyway?: true

    readonly estimate?: CardCost
    /** Spent so far. */
    readonly actual?: CardSpend
    /** What its agent was not sure about when it finished. */
    readonly unsure?: string
    /** The issue it was made from. */
    readonly issueUrl?: string
    readonly taskId?: string
    /** The run that a person ended or undid, on whichever computer of the team. Only a person starts the card again. */
    readonly stoppedRun?: string
    readonly noteIds: readonly string[]
    /** Notes that agents left on the card, oldest first. */
    readonly workNotes?: readonly WorkNote[]

    /** When its task last began running; cleared when it stops. */
    readonly startedAt?: Timestamp
    /** Parked for the person. */
    readonly needsInput?: CardInput
    readonly waiting?: CardWait
    /** Why it is blocked for the person. */
    readonly blocked?: string
    /** Files claimed while running, beyond its Touches. */
    readonly claims?: readonly string[]
    /** It waits for files that these cards hold. */
    readonly claimWait?: { readonly on: readonly string[]; readonly label: string }
    /** Why it waits for a card that touches the same files. */
    readonly overlapWait?: string
    /** Files edited outside its Touches. */
    readonly touchMisses?: readonly string[]
    /** What a closed earlier run left for the next one, in Markdown. */
    readonly earlierRun?: string
    /** The latest questions the owner answered on it. */
    readonly ownerAnswers?: readonly OwnerAnswer[]
    /** Started early for an idle agent; from To do when no sprint is named. */
    readonly pulledForward?: { readonly fromSprint?: string; readonly at: Timestamp }
    readonly plan?: CardPlan
    readonly revision?: CardRevision

    readonly review?: CardReview
    /** Reviews failed since the last pass. */
    readonly reviewCycles?: number
    readonly reviewPasses?: number
    readonly reviewFails?: number
    /** An early job of a new hire, which waits for the owner's own look. */
    readonly firstJobs?: true
    /** The owner sent it back, or was promised to see it, so it comes to them again, whoever does it by now. */
    readonly forOwner?: true
    /** How it ended, in words; only in Done. */
    readonly doneNote?: string
    readonly branch?: string
    /** The commit that brought its work to the base, until it is worked on again. */
    readonly landedAs?: string
    readonly prUrl?: string
    readonly landError?: LandError
    /** Landings that ended in a conflict since the last one that worked. */
    readonly landTries?: number
    /** It is landing right now. */
    readonly merging?: true
    /** For whoever reviews it on another computer; only in Review. */
    readonly report?: WorkReport

    readonly createdAt: Timestamp
    readonly updatedAt: Timestamp
  }

/** The fields to change on a card; one that is given without a value is removed. */
export type CardPatch = Partial<BoardCard>

/**
 * Puts cards in the order in which they stand in their column. Two computers of a team may put a card at one place in the
 * same moment, and then everybody sees the older one first.
 */
export const byPlace = (a: BoardCard, b: BoardCard): number => a.order - b.order || a.createdAt - b.createdAt

/** A card in a column, without what only counts in the one it left. */
export const inColumn = (card: BoardCard, column: BoardColumn): BoardCard => ({
  ...card,
  column,
  ...(column !== card.column && { unassigned: undefined }),
  ...(column === 'done' ? { blocked: undefined } : { doneNote: undefined }),
  ...(column !== 'review' && { landError: undefined, merging: undefined, report: undefined }),
  ...(!isFinishedColumn(column) && { landedAs: undefined }),
})

/** What work costs; either figure may be unknown. */
export type CardCost = { readonly usd?: number; readonly minutes?: number }

/** What it has cost so far. */
export type CardSpend = CardCost & {
  /** Some of it was done by a model without a known price, which the dollars leave out. */
  readonly unpriced?: true
}

/** The dollars spent on a card so far. */
export const spentOn = (card: Pick<BoardCard, 'actual'> | undefined): number => card?.actual?.usd ?? 0

/** A note an agent left on a card. */
export type WorkNote = {
  readonly id: string
  readonly title: string
  /** Markdown. */
  readonly body: string
  /** An agent's id, or "me". */
  readonly by: string
  readonly at: Timestamp
  readonly updatedAt?: Timestamp
}

/** A task's wait for other cards. */
export type CardWait = {
  /** Cards, or drafts by their task's id. */
  readonly on: readonly string[]
  readonly reason: string
  /** The line shown on the card. */
  readonly label: string
  /** "parked" resumes where it left off, "after" hasn't started yet. */
  readonly kind: 'parked' | 'after'
  readonly since: Timestamp
  /** The card it waits on that won't finish by itself. */
  readonly blocked?: { readonly cardId: string; readonly reason: BlockerReason; readonly at: Timestamp }
}

/** Why a card that others wait on won't finish by itself. */
export type BlockerReason =
  'needs input' | 'declined' | 'interrupted' | 'stopped' | 'failed' | 'loop' | 'not running'

/** What the background planner made of a card that nobody planned yet. */
export type CardPlan = { readonly at: Timestamp } & (
  | { readonly status: 'queued' | 'planning' }
  | { readonly status: 'failed'; readonly error: string }
  /** The open card it repeats. */
  | { readonly status: 'duplicate'; readonly of: string; readonly reason: string }
  /** The card to merge it into, and the brief the two would share. */
  | {
      readonly status: 'merge'
      readonly into: string
      readonly merged: Required<Omit<BriefSections, 'files' | 'scope'>> & Pick<BriefSections, 'files'>
      /** Stands for what the two cards said when that brief was written. */
      readonly read?: string
      readonly reason: string
    }
  /** The finished card that already did it. */
  | { readonly status: 'done'; readonly by: string; readonly reason: string }
  | { readonly status: 'no-fit'; readonly reason: string }
)

/** New work found in an edit of a finished card, which the person may have done. */
export type CardRevision = {
  readonly before: RevisedTexts
  readonly after: RevisedTexts
  readonly why: string
  /** "me", or the id of the agent that made the change. */
  readonly by: string
  /** The new text is the person's own and already on the card. */
  readonly saved?: true
  readonly at: Timestamp
}

type RevisedTexts = Partial<Pick<BoardCard, 'title' | 'description' | 'doneWhen'>>

/** The latest review of a card. */
export type CardReview = {
  readonly verdict: 'running' | 'pass' | 'fail'
  /** Empty while it runs. */
  readonly notes: string
  /** The reviewing agent's id, "me" when the person sent the card back, or "person:<name>" for a teammate. */
  readonly by: string
  readonly at: Timestamp
  /** The task whose work a person sent back from another computer, until that hears of it. */
  readonly sentBack?: string | undefined
}

/** Why finished work didn't land the last time it was tried. */
export type LandError = {
  /** In plain words. */
  readonly reason: string
  /** The failed command's own words. */
  readonly detail: string
  /** The paths in the way. */
  readonly files?: readonly string[]
  /** Those in the way that git ignores. */
  readonly ignored?: readonly string[]
  /** The project's rule for commit messages refuses the card's title, so it waits for another one. */
  readonly titleRefused?: true
  /** It lies with its pull request, or the way there. It is over once GitHub says so, which is asked every few minutes. */
  readonly onGitHub?: true
  /** Failures in a row. */
  readonly tries: number
  readonly at: Timestamp
}

/** A card parked for the person: what it asks, and the answers on offer. Free text always counts as one. */
export type CardInput = {
  readonly reason: ParkReason
  readonly question: string
  readonly options?: readonly string[]
  readonly since: Timestamp
  /** For a usage limit: when work should pick up again, and the plan that ran out. */
  readonly resumeAt?: Timestamp
  readonly plan?: string
  /** Only this model of the plan ran out. */
  readonly model?: ModelFamily
  /** For a permission: the step that nobody answered. */
  readonly pending?: Omit<PermissionRequest, 'id' | 'at'>
  /** The manager is trying to answer first, which hides the park from the person, or has passed it on. */
  readonly manager?: 'asking' | 'passed'
  /** The option the manager would pick. */
  readonly suggest?: string
}

/** What parked a card. All but "asked" and "usage-limit" are the app's own doing. */
export type ParkReason =
  | 'asked'
  | 'unfinished'
  | 'usage-limit'
  | 'turns'
  | 'loop'
  | 'checks'
  | 'budget'
  | 'permission'
  | 'destructive'
  | 'review'
  | 'conflict'
  | 'elsewhere'
  | 'branch'

/** The answers to a card that the app stopped. */
export const PARK_OPTIONS = ['Carry on', 'Back to To do', 'Stop, unfinished'] as const

/** The answers to a card stopped before a destructive command. */
export const DESTRUCTIVE_OPTIONS = ['Allow once', 'Back to To do', 'Stop, unfinished'] as const

/** The answers to a card whose checks failed before its work, too. */
export const OLD_FAILURE_OPTIONS = ['Finish it anyway', 'Back to To do', 'Stop, unfinished'] as const

export type ParkOption =
  (typeof PARK_OPTIONS)[number] | (typeof DESTRUCTIVE_OPTIONS)[number] | (typeof OLD_FAILURE_OPTIONS)[number]

/** What each answer does, for its button's hint. */
export const PARK_OPTION_HINTS: Readonly<Record<ParkOption, string>> = {
  'Carry on': 'The same agent continues where it stopped.',
  'Allow once': 'Let just this one command run, then carry on.',
  'Finish it anyway': 'Take the work as finished. Other cards with the same failure no longer ask.',
  'Back to To do': 'Stop now and return the card to To do. Changes so far stay.',
  'Stop, unfinished': 'End the card without finishing it. It goes to Done, marked unfinished.',
}

/** Earlier names of the answers. Cards parked back then still show them. */
export const LEGACY_PARK_OPTIONS: ReadonlyMap<string, ParkOption> = new Map([
  ['retry', 'Carry on'],
  ['send back', 'Back to To do'],
  ['close', 'Stop, unfinished'],
])

/** The choice that an answer names, in any letter case. None means the answer is free text. */
export const parkChoice = (answer: string): ParkOption | undefined => {
  const said = answer.trim().toLowerCase()
  const options = [...PARK_OPTIONS, ...DESTRUCTIVE_OPTIONS, ...OLD_FAILURE_OPTIONS]
  return options.find(option => option.toLowerCase() === said) ?? LEGACY_PARK_OPTIONS.get(said)
}

/** Whether a card stopped for a failure that its work isn't to blame for. */
export const stoppedForOldFailure = ({ options }: Pick<CardInput, 'options'>): boolean =>
  options?.includes(OLD_FAILURE_OPTIONS[0]) === true

/** Whether a card's agent itself stopped to ask something. */
export const isQuestion = ({ reason }: Pick<CardInput, 'reason'>): boolean =>
  reason === 'asked' || reason === 'unfinished'

/** What may become of a parked card, among the answers on offer. What an agent asked has answers of its own. */
export const parkChoices = (park: CardInput): readonly ParkOption[] =>
  isQuestion(park) ? [] : (park.options ?? []).flatMap(option => parkChoice(option) ?? [])
