/** The channels of the board: stand-ups, briefs, regrouping and starting cards, and what the window shows. */
import type { Timestamp } from '../basics/timestamp'
import type { BriefSections } from '../board/jobs'
import type { Consolidation, MergeGroup } from '../planning/consolidation'

/** What happened in every open project since the last stand-up. */
export type Standup = {
  /** When the last one was written. */
  readonly at?: Timestamp
  /** Its lines, by project; a project without news has none. */
  readonly summaries: Readonly<Record<string, string>>
  /** The moment that `projects` counts from. */
  readonly since: Timestamp
  readonly projects: readonly StandupProject[]
}

export type StandupProject = {
  readonly projectId: string
  readonly name: string
  /** The titles of the cards done. */
  readonly done: readonly string[]
  readonly doing: readonly {
    readonly title: string
    readonly who: string
    /** What its agent is doing at this moment. */
    readonly now?: string
  }[]
  readonly blocked: readonly { readonly title: string; readonly why: string }[]
  /** In dollars, like the sprint's figures. */
  readonly spendToday: number
  /** Some of today's work has no known price. */
  readonly unpricedToday?: true
  readonly sprint?: {
    readonly goal: string
    readonly spent: number
    readonly budget?: number
    /** Cards that aren't done, and all of them. */
    readonly left: number
    readonly total: number
  }
}

/** A card that a model wrote from a description. */
export type GeneratedCard = BriefSections & {
  readonly title: string
  /** The whole brief, in Markdown. */
  readonly brief: string
}

/** Where a quick to-do goes; the general board without a sprint. */
export type TodoTarget = { readonly thisSprint: boolean; readonly sprintId?: string | undefined }

export type StartOutcome =
  | { readonly started: true }
  /** The lead is picking who works it. */
  | { readonly assigning: true }
  /** Its brief was too thin, so one was drafted for the person to look at first. */
  | { readonly needsReview: true; readonly draft: BriefSections }
  /** Why it didn't start, in a sentence. */
  | { readonly error: string }

export type BoardRequests = {
  'standup:get': () => Standup
  'standup:generate': () => Standup & { readonly at: Timestamp }

  /** Has a model change a brief as told, and gives the new one. The project pays for it. */
  'brief:rewrite': (brief: string, change: string, projectId?: string) => string
  /** With a project, the model knows its files. */
  'brief:generate': (description: string, projectId?: string) => GeneratedCard
  /** Makes a card of a note and what a model made of it; answers with the card's id. */
  'todo:create': (projectId: string, note: string, summary: GeneratedCard, target: TodoTarget) => string

  'board:consolidate': (projectId: string) => readonly MergeGroup[]
  'board:optimize': (projectId: string) => Consolidation

  /** With `force` it doesn't wait for the cards it is blocked by. */
  'card:start': (projectId: string, cardId: string, force: boolean) => StartOutcome
  /** Has a model draft the card's brief. */
  'card:flesh-out': (projectId: string, cardId: string) => BriefSections
  /** Makes the drafted brief the card's own and starts it. */
  'card:accept-draft': (projectId: string, cardId: string) => StartOutcome
  'card:discard-draft': (projectId: string, cardId: string) => void
}

export type BoardOneWays = {
  /** What the person sees now: a project, and the agent whose chat is open. */
  'view:on-screen': (projectId: string | null, agentId: string | null) => void
}
