/** What model calls cost: the record that is kept of each, and of how each task ended. */
import { isRecord } from '../basics/shapes'
import type { Timestamp } from '../basics/timestamp'

/** Token counts, by what each token costs. */
export type Tokens = {
  /** Neither read from the prompt cache nor written to it. */
  readonly input: number
  readonly output: number
  readonly cacheRead: number
  /** Written to the cache for 5 minutes, and for an hour. */
  readonly cacheWrite5m: number
  readonly cacheWrite1h: number
}

/** One model's part of a call. */
export type CostLine = {
  readonly model: string
  readonly tokens: Tokens
  /** Null when the model's price isn't known. */
  readonly usd: number | null
  /** The provider's own figure. */
  readonly reportedUsd?: number
}

type RecordBase = {
  readonly at: Timestamp
  /** The project's name. */
  readonly project?: string
  readonly projectId?: string
  readonly agentId?: string
  readonly cardId?: string
  readonly taskId?: string
  /** How many times the model answered. */
  readonly turns?: number
  readonly durationMs?: number
  readonly usd: number
}

/** The project that a call was made for. */
export type OfProject = Pick<RecordBase, 'project' | 'projectId'>

/** A model call: an agent's turn, or a short question that the app asked on the side. */
export type CallRecord = RecordBase & {
  readonly kind: 'turn' | 'side'
  /** The agent's name, or what the question was for. */
  readonly what: string
  readonly purpose?: string
  readonly paidBy: 'user' | 'dorvu'
  /** The plan, the key or the cloud account that it went by, such as "API key sk-ant-…abcd". */
  readonly connection?: string | undefined
  readonly runtime?: 'claude' | 'acp'
  /** The model asked for, which needn't be the one that answered. */
  readonly model?: string
  readonly effort?: string
  /** The label of the step that the task had climbed to. */
  readonly step?: string
  readonly lines: readonly CostLine[]
  /** The provider's own figure. */
  readonly reportedUsd?: number
  /** Some line's price isn't known. */
  readonly unpriced?: boolean
  /** The dollars in millionths. */
  readonly credits: number
}

/** Whether a call has cost something that nobody can tell: its model has no known price, and no provider gave a figure. */
export const lacksPrice = ({
  unpriced,
  reportedUsd,
}: Pick<CallRecord, 'unpriced' | 'reportedUsd'>): boolean => Boolean(unpriced) && !reportedUsd

/** How a task ended, or moved on, and what it had cost by then. */
export type OutcomeRecord = RecordBase & {
  readonly kind: 'outcome'
  readonly how: 'finished' | 'failed' | 'declined' | 'stopped' | 'parked' | 'moved-up' | 'landed'
  readonly reason?: string
  readonly detail?: string
  /** The agent's name. */
  readonly agent?: string
  /** The labels of the model steps it started and ended on. */
  readonly startStep?: string
  readonly finalStep?: string
}

export type CostRecord = CallRecord | OutcomeRecord

/** A project's calls, oldest first. */
export type KeptCalls = {
  readonly records: readonly CallRecord[]
  /** Where the calls before this moment had to make room for later ones. */
  readonly since?: Timestamp | undefined
}

/** Whether something that was saved is such a record, as far as adding up needs it. */
export const isCostRecord = (saved: unknown): saved is CostRecord =>
  isRecord(saved) &&
  typeof saved.at === 'number' &&
  typeof saved.usd === 'number' &&
  (saved.kind === 'outcome' || Array.isArray(saved.lines))
