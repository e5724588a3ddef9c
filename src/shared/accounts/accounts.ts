/** The person's AI accounts: the programs agents run on, their models, and how much of each plan is used. */
import type { Timestamp } from '../basics/timestamp'
import type { Effort } from './effort'

/** The programs that agents can run on, as people see them. */
export const RUNTIME_NAMES = {
  claude: 'Claude',
  codex: 'Codex',
  opencode: 'OpenCode',
  gemini: 'Gemini CLI',
  antigravity: 'Antigravity',
  goose: 'Goose',
} as const

export type RuntimeId = keyof typeof RUNTIME_NAMES

/** One limit of a plan: how much may be used within some time. */
export type LimitWindow = {
  readonly id: string
  readonly label: string
  /** In percent. */
  readonly utilization: number
  /** When it starts over, as ISO 8601 text. */
  readonly resetsAt?: string
}

/** A signed-in plan, as the choice of a plan for a job sees it. */
export type PlanState = {
  /** The program that brings it, such as "claude". */
  readonly runtime: string
  /** Absent while none were read. */
  readonly windows?: readonly LimitWindow[]
  readonly limitsAt?: Timestamp
  /** The plan is used up until then. */
  readonly outUntil?: Timestamp
  /** Counts as nearly used up, for trying that out. */
  readonly hot?: boolean
  /** It is no subscription: every word is paid for. */
  readonly billed?: boolean
}

/** A signed-in plan and how much of it is left, as the window shows it. */
export type PlanLimit = {
  readonly runtime: string
  /** As the AI services list names it. */
  readonly service: string
  readonly windows: readonly LimitWindow[]
  /** When the windows were read. */
  readonly at?: Timestamp
  /** The plan is used up until then. */
  readonly outUntil?: Timestamp
  /** It refused every model it offers, and takes no work until then. */
  readonly refusedUntil?: Timestamp
  /** It is no subscription: every word is paid for. */
  readonly billed?: boolean
}

/** The limits that the window's header shows. */
export type AccountLimits = {
  /** The plan's name, when it is known. */
  readonly subscription?: string
  readonly windows: readonly LimitWindow[]
  readonly at: Timestamp
  /** Set when they aren't Claude's. */
  readonly service?: string
}

/** A model that Claude offers. */
export type ClaudeModel = {
  /** What is sent to pick it; one is "default". */
  readonly value: string
  /** The full model id behind it. */
  readonly resolvedModel?: string
  readonly displayName: string
  readonly description: string
  /** Empty when it takes none, absent when it doesn't say. */
  readonly efforts?: readonly Effort[]
}

/** What agents' turns last reported of the person's accounts. */
export type Account = {
  readonly models: readonly ClaudeModel[]
  /** Null when nothing has limits, as with an API key. */
  readonly limits: AccountLimits | null
  readonly plans: readonly PlanLimit[]
}
