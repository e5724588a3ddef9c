/** The model ladder: the steps that a card's work starts on and climbs when it struggles. */
import type { Effort } from './effort'
import type { Timestamp } from './timestamp'

/** A model, and how hard it thinks. */
export type LadderStep = {
  readonly id: string
  readonly model: 'haiku' | 'sonnet' | 'opus'
  readonly effort?: Effort
  readonly label: string
}

/** From the lightest to the strongest. */
export const LADDER = [
  { id: 'haiku', model: 'haiku', label: 'Haiku' },
  { id: 'sonnet-medium', model: 'sonnet', effort: 'medium', label: 'Sonnet medium' },
  { id: 'sonnet-high', model: 'sonnet', effort: 'high', label: 'Sonnet high' },
  { id: 'opus-medium', model: 'opus', effort: 'medium', label: 'Opus medium' },
  { id: 'opus-high', model: 'opus', effort: 'high', label: 'Opus high' },
] as const satisfies readonly LadderStep[]

export type StepId = (typeof LADDER)[number]['id']

export const DIFFICULTIES = ['light', 'standard', 'hard'] as const

/** How demanding a card's work is; it picks the step the work starts on. */
export type Difficulty = (typeof DIFFICULTIES)[number]

/** A move up the ladder, and why it was made. */
export type LadderMove = {
  /** The step moved to. */
  readonly label: string
  readonly reason: string
  readonly at: Timestamp
}

/** Where a task stands on the ladder. A task without this record runs on its agent's own model. */
export type TaskEscalation = {
  /** Absent when the task climbed from a model that isn't on the ladder. */
  readonly start?: StepId
  /** The step it runs on now; the next three fields are that step's. */
  readonly rung: StepId
  readonly model: LadderStep['model']
  readonly effort?: Effort
  readonly label: string
  /** Oldest first. */
  readonly moves: readonly LadderMove[]
}

/** A start that moved for one agent, learned from how its finished cards went. */
export type StartShift = {
  readonly difficulty: Difficulty
  /** A sentence for people. */
  readonly reason: string
  /** A cheaper start is being tried. */
  readonly trial?: true
}

/** How one agent's finished cards of one difficulty went. */
export type ModelOutcomes = {
  readonly agentId: string
  readonly difficulty: Difficulty
  /** The label of the step that the last of them started on. */
  readonly model: string
  readonly cards: number
  /** The share, 0 to 1, that never climbed and whose checks passed at once. */
  readonly passRate: number
  /** In dollars. */
  readonly avgCost: number
}
