/** The channels for developing the app. Only builds that meter costs answer them. */
import type { CallRecord, Tokens } from '../accounts/costs'
import type { Timestamp } from '../basics/timestamp'

export type DevFlags = {
  /** No spending cap stops anything. */
  readonly unlimitedUsage: boolean
}

/** What model calls cost since measuring began; each list of rows has the highest dollars first. */
export type UsageSummary = {
  readonly since: Timestamp
  readonly total: UsageSummaryRow
  readonly byModel: readonly UsageSummaryRow[]
  readonly byAgent: readonly UsageSummaryRow[]
  /** The app's own short questions, by what they were for. */
  readonly side: readonly UsageSummaryRow[]
  /** How far this app's figures are from the provider's, in percent; null when it gave none. */
  readonly deltaPct: number | null
  /** Newest first. */
  readonly recent: readonly CallRecord[]
}

export type UsageSummaryRow = {
  readonly key: string
  readonly label: string
  readonly tokens: Tokens
  readonly usd: number
  /** The dollars in millionths. */
  readonly credits: number
  /** The provider's own figure, in dollars. */
  readonly reportedUsd: number
  /** Calls. */
  readonly count: number
  /** Of models whose price isn't known. */
  readonly unpricedTokens: number
}

export type DevRequests = {
  'dev:usage': () => UsageSummary
  'dev:flags': () => DevFlags
  'dev:set-flags': (patch: Partial<DevFlags>) => DevFlags
  /** Sets every project's recorded costs to zero and starts measuring anew. */
  'dev:reset-costs': () => UsageSummary
}
