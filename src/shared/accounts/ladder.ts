/** The model ladder: the steps that a card's work starts on and climbs when it struggles. */
import type { Timestamp } from '../basics/timestamp'
import type { Effort } from './effort'
import { isAcp } from './plans'

export type StepId = 'haiku' | 'sonnet-medium' | 'sonnet-high' | 'opus-medium' | 'opus-high'

const FAMILIES = ['haiku', 'sonnet', 'opus'] as const

/** Models of one family judge alike, and share a usage limit. */
export type ModelFamily = (typeof FAMILIES)[number]

export const familyOf = (model = ''): ModelFamily | undefined =>
  FAMILIES.find(family => model.toLowerCase().includes(family))

/** A model, and how hard it thinks. */
export type LadderStep = {
  readonly id: StepId
  readonly model: ModelFamily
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

/** How far work climbs unless the project's settings say otherwise. */
const DEFAULT_TOP: StepId = 'opus-medium'

export const DIFFICULTIES = ['light', 'standard', 'hard'] as const

/** How demanding a card's work is; it picks the step the work starts on. */
export type Difficulty = (typeof DIFFICULTIES)[number]

export const DIFFICULTY_RUNG: Readonly<Record<Difficulty, StepId>> = {
  light: 'sonnet-medium',
  standard: 'sonnet-high',
  hard: 'opus-medium',
}

/** What the project's lead runs on when nobody chose. */
export const LEAD_MODEL = 'claude-opus-5-5'
export const LEAD_EFFORT: Effort = 'medium'

/** The lowest step that a review runs on. */
const REVIEW_FLOOR: StepId = 'sonnet-medium'

/** A move up the ladder, and why it was made. */
type LadderMove = {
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

/** A start that moved for one agent, as the window shows it. */
export type ShownShift = {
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

/** What an agent itself runs on, where that was chosen. */
type OwnModel = { readonly model?: string; readonly runtime?: string }

/** The index on the ladder of a model, or -1 for one that isn't on it. */
export const rungOf = (model: string, effort?: string): number => {
  const name = model.toLowerCase()
  const high = effort === 'high' || effort === 'xhigh' || effort === 'max'
  if (name.includes('haiku')) return 0
  if (name.includes('sonnet')) return high ? 2 : 1
  if (name.includes('opus')) return high ? 4 : 3
  return -1
}

/** A step as people read it. */
export const rungLabel = (id: string): string => LADDER.find(step => step.id === id)?.label ?? id

const MOST_MOVES = 2

/** The step that struggling work climbs to; nothing when it has to stay. A step is never skipped. */
export const nextRung = (
  current: number,
  moves: number,
  top: string = DEFAULT_TOP,
  usable: (step: LadderStep) => boolean = () => true,
): LadderStep | undefined => {
  if (current < 0 || current >= indexOfStep(top) || moves >= MOST_MOVES) return undefined
  const next = LADDER[current + 1]
  return next && usable(next) ? next : undefined
}

/** The step that a card starts on; nothing when its agent's own model or program decides. */
export const startRung = (
  card: { readonly difficulty?: Difficulty; readonly files?: readonly string[] },
  agent: OwnModel,
): LadderStep | undefined =>
  agent.model || isAcp(agent)
    ? undefined
    : stepAt(indexOfStep(DIFFICULTY_RUNG[adjustDifficulty(card.difficulty, card.files)]))

/** The step that a review runs on: the one that the work finished on, unless that is too low. */
export const reviewRung = (reviewed?: Pick<TaskEscalation, 'model' | 'effort'>): LadderStep =>
  stepAt(Math.max(indexOfStep(REVIEW_FLOOR), reviewed ? rungOf(reviewed.model, reviewed.effort) : -1))

/** What the project's lead runs on; nothing for other agents, and where a model or a program was chosen. */
export const leadDefault = (
  agent: OwnModel & { readonly orchestrator: boolean },
): { readonly model: string; readonly effort: Effort } | undefined =>
  agent.orchestrator && !agent.model && !isAcp(agent) ? { model: LEAD_MODEL, effort: LEAD_EFFORT } : undefined

const MOST_FILES = 6

/** How demanding work is by the files it touches, or else by its tag. */
export const adjustDifficulty = (tag?: Difficulty, files: readonly string[] = []): Difficulty => {
  if (files.length > MOST_FILES || files.some(isCore)) return 'hard'
  if (files.length > 0 && files.length <= 2 && files.every(isCopyOrStyle)) return 'light'
  return tag ?? 'standard'
}

/** Where a small slip does much harm: database migrations, and the heart of this app when it works on itself. */
const isCore = (path: string) => {
  const folders = path.split(/[\\/]/)
  const name = folders.pop() ?? ''
  return folders.includes('migrations') || /^(office|autopilot)\.[cm]?[jt]sx?$/.test(name)
}

const isCopyOrStyle = (path: string) => /\.(css|scss|sass|less|md|mdx|txt)$/i.test(path)

/** An id that isn't on the ladder counts as the lowest. */
export const indexOfStep = (id: string): number =>
  Math.max(
    0,
    LADDER.findIndex(step => step.id === id),
  )

/** The step so many above or below another, as far as the ladder goes. */
export const shiftedStep = (index: number, offset = 0): LadderStep =>
  stepAt(Math.min(index + offset, LADDER.length - 1))

const stepAt = (index: number): LadderStep => LADDER[index] ?? LADDER[0]
