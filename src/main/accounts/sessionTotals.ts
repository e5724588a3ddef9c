/**
 * What a Claude session says it has used. Its figures are running totals by model: they go on over all turns of
 * the session and over restarts, so a turn's own part is the difference to the result before it.
 */
import type { SDKMessage, SDKPartialAssistantMessage } from '@anthropic-ai/claude-agent-sdk'
import type { CostLine, Tokens } from '../../shared/accounts/costs'
import { addTokens, NO_TOKENS } from '../../shared/accounts/pricing'

/** The messages of a session, as far as its costs are read from them. */
export type SessionMessage = AssistantMessage | WritingMessage | ResultMessage | { readonly type: OtherType }

type OtherType = Exclude<SDKMessage['type'], 'assistant' | 'stream_event' | 'result'>

/** What happens while an answer is written, in sessions that ask for it. */
type WritingMessage = Pick<SDKPartialAssistantMessage, 'type' | 'event' | 'parent_tool_use_id'>

/** An answer of the model comes in several of these, which share its id. */
type AssistantMessage = { readonly type: 'assistant'; readonly message: Reply; readonly error?: string }

export type Reply = { readonly id?: string; readonly model: string; readonly usage?: ApiUsage | null }

export type ResultMessage = {
  readonly type: 'result'
  /** Of the whole session. */
  readonly total_cost_usd?: number
  readonly modelUsage?: Readonly<Record<string, ModelTotals>>
  /** Of this turn's own requests, without those of helpers that it started. */
  readonly usage?: ApiUsage
  readonly num_turns?: number
  readonly duration_ms?: number
}

/** Token counts as the service reports them for a request. */
type ApiUsage = {
  readonly input_tokens?: number | null
  readonly output_tokens?: number | null
  readonly cache_read_input_tokens?: number | null
  readonly cache_creation_input_tokens?: number | null
  readonly cache_creation?: { readonly ephemeral_1h_input_tokens?: number | null } | null
}

/** What a session used of one model. */
export type ModelTotals = {
  readonly inputTokens: number
  readonly outputTokens: number
  readonly cacheReadInputTokens: number
  readonly cacheCreationInputTokens: number
  /** The cache writes that last an hour, which older versions don't tell apart. */
  readonly cacheCreationEphemeral1hInputTokens?: number
  readonly costUSD: number
  readonly canonicalModel?: string
}

export type SessionTotals = {
  /** By the name that the session gives each model. */
  readonly usage: Readonly<Record<string, ModelTotals>>
  readonly usd: number
  /**
   * By model: what runs were charged for since, whose program ended without a result. The next totals hold that when
   * it was asked to end, and not when it was killed.
   */
  readonly paid?: Readonly<Record<string, Tokens>>
  /** All was charged but what the run itself has asked for. */
  readonly isPaid?: true
}

/** The totals of a session that has used nothing. */
export const FRESH: SessionTotals = { usage: {}, usd: 0 }

/**
 * Those of one whose totals went down: it began anew, or with older ones, since the last couldn't be saved on a full disk.
 */
export const STARTED_OVER: SessionTotals = { ...FRESH, isPaid: true }

export const sessionUsageOf = ({ modelUsage = {}, total_cost_usd = 0 }: ResultMessage): SessionTotals => ({
  usage: modelUsage,
  usd: total_cost_usd,
})

/** A session's totals, after a run of it was charged that no result has counted. */
export const withPaid = (totals: SessionTotals, lines: readonly CostLine[]): SessionTotals => {
  const paid = { ...totals.paid }
  for (const { model, tokens } of lines) paid[model] = addTokens(paid[model] ?? NO_TOKENS, tokens)
  return { ...totals, paid }
}

/** What a result counts from: the totals at the session's last result, unless the session has started over. */
export const countFrom = (before: SessionTotals | undefined, now: SessionTotals): SessionTotals => {
  if (!before) return FRESH
  return hasStartedOver(before, now) ? STARTED_OVER : before
}

const hasStartedOver = (before: SessionTotals, now: SessionTotals) =>
  now.usd < before.usd - ROUNDING ||
  Object.entries(before.usage).some(([model, used]) =>
    COUNTS.some(count => (now.usage[model]?.[count] ?? -1) < used[count]),
  )

const ROUNDING = 1e-9

const COUNTS = ['inputTokens', 'outputTokens', 'cacheReadInputTokens', 'cacheCreationInputTokens'] as const

export const tokensOf = (usage: ApiUsage): Tokens => {
  const writes = usage.cache_creation_input_tokens ?? 0
  const cacheWrite1h = Math.min(writes, usage.cache_creation?.ephemeral_1h_input_tokens ?? 0)
  return {
    input: usage.input_tokens ?? 0,
    output: usage.output_tokens ?? 0,
    cacheRead: usage.cache_read_input_tokens ?? 0,
    cacheWrite5m: writes - cacheWrite1h,
    cacheWrite1h,
  }
}
