/** Measures what model calls cost, at this app's own prices, and keeps a record of each. */
import type { CallRecord, CostLine, OfProject, Tokens } from '../../shared/accounts/costs'
import {
  addTokens,
  costOf,
  NO_TOKENS,
  pricedLike,
  priceFor,
  totalTokens,
} from '../../shared/accounts/pricing'
import { sum } from '../../shared/basics/lists'
import {
  FRESH,
  tokensOf,
  type ModelTotals,
  type Reply,
  type ResultMessage,
  type SessionMessage,
  type SessionTotals,
} from './sessionTotals'
import { payerOf } from './connection'
import { recordUsage } from './usageLog'

/** Whether this build keeps records of what calls cost. All builds do. */
export const devMetering = (): boolean => true

/** What a call cost, as its record holds it. */
export type CallCost = Pick<CallRecord, 'lines' | 'usd' | 'reportedUsd' | 'unpriced'>

type MessageOf<Type extends SessionMessage['type']> = Extract<SessionMessage, { readonly type: Type }>

/** Works out what each turn of a session cost from the messages that it sends. */
export class SdkMeter {
  /** The session's totals at the last result. */
  #seen = FRESH
  /** The tokens of requests above their model's long-context line that no result has counted yet, by answer. */
  readonly #long = new Map<string, { readonly model: string; readonly tokens: Tokens }>()
  /** The answer that each writes just now, by the call that started them: the agent itself has none. */
  readonly #writing = new Map<string | null, string>()
  /** Every request since the last result, by answer. */
  #replies = new Map<string, Reply>()
  /** The requests that the last result answered for. */
  #answered: readonly Reply[] = []
  /** About what the requests since the last result have cost. */
  #uncharged = 0

  /** Whether a message begins a model's answer. Each further part has the answer's id, too. */
  isNew(message: SessionMessage): boolean {
    return message.type === 'assistant' && !message.error && !this.#replies.has(message.message.id ?? '')
  }

  observe(message: SessionMessage): void {
    if (message.type === 'result') {
      this.#answered = [...this.#replies.values()]
      this.#forgetReplies()
    }
    if (message.type === 'stream_event') this.#observeWriting(message)
    if (message.type === 'assistant') this.#count(message.message)
  }

  /** The parts of an answer have only what was read for it. What was written is told as it ends. */
  #observeWriting({ event, parent_tool_use_id: by }: MessageOf<'stream_event'>): void {
    if (event.type === 'message_start') this.#writing.set(by, event.message.id)
    if (event.type !== 'message_delta') return
    const reply = this.#replies.get(this.#writing.get(by) ?? '')
    if (reply) this.#count({ ...reply, usage: { ...reply.usage, output_tokens: event.usage.output_tokens } })
  }

  #count(reply: Reply): void {
    const { id, model, usage } = reply
    if (!id || !usage) return
    this.#uncharged += usdOf(reply) - usdOf(this.#replies.get(id))
    this.#replies.set(id, reply)
    const long = longTokens(reply)
    if (long) this.#long.set(id, { model: pricedAs(model), tokens: long })
  }

  /** The dollars that no result has answered for yet. */
  get unchargedUsd(): number {
    return this.#uncharged
  }

  /** What a turn cost; nothing when its result doesn't say which models it used. */
  result(message: ResultMessage, from: SessionTotals = this.#seen): CallCost | undefined {
    const { modelUsage = {}, total_cost_usd: total } = message
    const models = Object.entries(modelUsage)
    if (models.length === 0) return undefined

    const hourShare = oneHourShare(message)
    let paidUsd = 0
    const lines = models.flatMap(([name, now]): CostLine[] => {
      const before = from.usage[name]
      const model = pricedAs(now.canonicalModel ?? name)
      const counted = tokensSince(before, now, hourShare)
      const paid = this.#paidOf(counted, model, from)
      const tokens = eachKind(kind => counted[kind] - paid[kind])
      const alreadyUsd = costOf(pricedLike(model), paid) ?? 0
      const reportedUsd = now.costUSD - (before?.costUSD ?? 0) - alreadyUsd
      paidUsd += alreadyUsd
      if (totalTokens(tokens) === 0 && reportedUsd === 0) return []
      return [{ model, tokens, usd: costOf(model, tokens, this.#takeLong(model)), reportedUsd }]
    })
    this.#seen = { usage: modelUsage, usd: total ?? from.usd }
    const reported = lines.map(line => line.reportedUsd ?? 0)
    return {
      lines,
      usd: sum(lines.map(line => line.usd ?? line.reportedUsd ?? 0)),
      reportedUsd: total === undefined ? sum(reported) : total - from.usd - paidUsd,
      unpriced: lines.some(line => line.usd === null),
    }
  }

  /** What a session cost that ended before its result, or is charged ahead of that; nothing when no request came back. */
  unanswered(): CallCost | undefined {
    const { uncharged } = this
    this.#forgetReplies()
    this.#long.clear()
    return uncharged
  }

  /**
   * What no result has answered for so far; nothing when no request came back. Nobody tells the dollars, so a model that is
   * too new for the price list costs what its family does.
   */
  get uncharged(): CallCost | undefined {
    if (this.#replies.size === 0) return undefined
    const models = new Map<string, { readonly tokens: Tokens; readonly long: Tokens }>()
    for (const reply of this.#replies.values()) {
      const model = pricedAs(reply.model)
      const { tokens, long } = models.get(model) ?? { tokens: NO_TOKENS, long: NO_TOKENS }
      models.set(model, {
        tokens: addTokens(tokens, tokensOf(reply.usage ?? {})),
        long: addTokens(long, longTokens(reply) ?? NO_TOKENS),
      })
    }
    const lines = [...models].map(([model, { tokens, long }]) => ({
      model,
      tokens,
      usd: costOf(pricedLike(model), tokens, long),
    }))
    return {
      lines,
      usd: sum(lines.map(line => line.usd ?? 0)),
      unpriced: lines.some(line => line.usd === null),
    }
  }

  /** The part of what a model's totals grew by that was charged already. This run's own requests never are. */
  #paidOf(counted: Tokens, model: string, from: SessionTotals): Tokens {
    const paid = from.isPaid && this.#answered.length ? counted : from.paid?.[model]
    if (!paid) return NO_TOKENS
    const own = this.#answered
      .flatMap(reply => (pricedAs(reply.model) === model ? tokensOf(reply.usage ?? {}) : []))
      .reduce(addTokens, NO_TOKENS)
    return eachKind(kind => Math.min(paid[kind], Math.max(0, counted[kind] - own[kind])))
  }

  #forgetReplies(): void {
    this.#replies.clear()
    this.#uncharged = 0
  }

  #takeLong(model: string): Tokens {
    const ofModel = [...this.#long].filter(([, request]) => request.model === model)
    for (const [id] of ofModel) this.#long.delete(id)
    return ofModel.map(([, request]) => request.tokens).reduce(addTokens, NO_TOKENS)
  }
}

/** The id that a model has in the price list, or else its own. */
const pricedAs = (model: string) => priceFor(model)?.id ?? (model || 'unknown')

const usdOf = (reply: Reply | undefined): number =>
  (reply && costOf(pricedLike(reply.model), tokensOf(reply.usage ?? {}), longTokens(reply))) ?? 0

/** A request's tokens when it is above its model's long-context line. */
const longTokens = ({ model, usage }: Reply): Tokens | undefined => {
  const tokens = tokensOf(usage ?? {})
  const line = priceFor(model)?.long?.above ?? Infinity
  return totalTokens(tokens) - tokens.output > line ? tokens : undefined
}

const eachKind = (count: (kind: keyof Tokens) => number): Tokens => ({
  input: count('input'),
  output: count('output'),
  cacheRead: count('cacheRead'),
  cacheWrite5m: count('cacheWrite5m'),
  cacheWrite1h: count('cacheWrite1h'),
})

const tokensSince = (before: ModelTotals | undefined, now: ModelTotals, hourShare: number): Tokens => {
  const writes = now.cacheCreationInputTokens - (before?.cacheCreationInputTokens ?? 0)
  const anHour = now.cacheCreationEphemeral1hInputTokens
  const cacheWrite1h =
    anHour === undefined
      ? Math.round(writes * hourShare)
      : Math.min(writes, anHour - (before?.cacheCreationEphemeral1hInputTokens ?? 0))
  return {
    input: now.inputTokens - (before?.inputTokens ?? 0),
    output: now.outputTokens - (before?.outputTokens ?? 0),
    cacheRead: now.cacheReadInputTokens - (before?.cacheReadInputTokens ?? 0),
    cacheWrite5m: writes - cacheWrite1h,
    cacheWrite1h,
  }
}

/** How much of what a turn wrote to the cache lasts an hour, for sessions whose totals don't say. */
const oneHourShare = ({ usage }: ResultMessage) => {
  const { cacheWrite5m, cacheWrite1h } = tokensOf(usage ?? {})
  return cacheWrite1h && cacheWrite1h / (cacheWrite5m + cacheWrite1h)
}

/** What a call cost by the provider's word alone. */
export const reportedCost = (usd: number): CallCost => ({ lines: [], usd, reportedUsd: usd, unpriced: false })

/**
 * Passes on the messages of a short session that the app asked for on the side, and records under its name what
 * it cost, also when it ends without a result. `spent` hears the dollars.
 */
export async function* metered<Message extends SessionMessage>(
  what: string,
  session: AsyncIterable<Message>,
  { of, spent }: { readonly of?: OfProject | undefined; readonly spent?: (usd: number) => void } = {},
): AsyncGenerator<Message, void> {
  const meter = new SdkMeter()
  const call = { ...of, kind: 'side', what, runtime: 'claude', connection: payerOf() } as const
  let hasResult = false
  try {
    for await (const message of session) {
      if (message.type === 'result') {
        hasResult = true
        const { total_cost_usd: usd = 0, num_turns: turns, duration_ms: durationMs } = message
        spent?.(usd)
        recordUsage({ ...call, turns, durationMs, ...(meter.result(message) ?? reportedCost(usd)) })
      }
      meter.observe(message)
      yield message
    }
  } finally {
    const cost = hasResult ? undefined : meter.unanswered()
    if (cost) {
      spent?.(cost.usd)
      recordUsage({ ...call, ...cost })
    }
  }
}

/** What a turn cost on another program than Claude Code, which may report dollars of its own. */
export const acpUsage = (model: string | undefined, tokens: Tokens, reported = 0): CallCost => {
  const used = totalTokens(tokens) > 0
  const reportedUsd = reported > 0 ? reported : undefined
  // A turn that was cut off may only have said its dollars.
  const usd = used || !reportedUsd ? costOf(model ?? '', tokens) : reportedUsd
  return {
    lines: used || reportedUsd ? [{ model: model || 'unknown', tokens, usd, reportedUsd }] : [],
    usd: usd ?? reportedUsd ?? 0,
    unpriced: usd === null && used,
    reportedUsd,
  }
}
