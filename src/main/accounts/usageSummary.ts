/** The breakdown of what model calls cost: in all, by model, by agent, and for the app's own short questions. */
import type { CallRecord, CostLine } from '../../shared/accounts/costs'
import { addTokens, NO_TOKENS, priceFor, toCredits, totalTokens } from '../../shared/accounts/pricing'
import type { Timestamp } from '../../shared/basics/timestamp'
import type { UsageSummary, UsageSummaryRow } from '../../shared/channels/dev'

/**
 * Limits the list of single calls; the sums take in all records given.
 */
const RECENT = 50

/** Adds up calls, given oldest first. */
export const summarizeUsage = (since: Timestamp, records: readonly CallRecord[]): UsageSummary => {
  const total = new Rows()
  const byModel = new Rows()
  const byAgent = new Rows()
  const side = new Rows()
  /** What the calls cost by this app's prices, and by the provider's own word, where both are known. */
  let ours = 0
  let theirs = 0

  // A call counts once in the total and once under its agent or side purpose, but once for each
  // line among the models. A count by model is therefore one of lines, and a call without lines
  // appears in no model's row.
  for (const record of records) {
    const { kind, what, project, agentId, lines, usd, reportedUsd, runtime } = record
    const amounts = amountsOf(record)
    total.add('total', 'Total', amounts)
    // The project is part of the key, as in "Shop:ada", so that the same agent id in two projects
    // gives two rows.
    if (kind === 'side') side.add(what, what, amounts)
    else byAgent.add(`${project ?? ''}:${agentId ?? what}`, project ? `${what} (${project})` : what, amounts)
    for (const line of lines)
      byModel.add(line.model, priceFor(line.model)?.name ?? line.model, lineAmounts(line))
    // With a line that has no price, the app's figure would be incomplete and the difference would
    // mislead.
    if (runtime === 'claude' && reportedUsd !== undefined && lines.every(line => line.usd !== null)) {
      ours += usd
      theirs += reportedUsd
    }
  }
  // Without any reported cost there is nothing to divide by, so the difference is null and not 0.
  return {
    since,
    total: total.get('total', 'Total'),
    byModel: byModel.dearestFirst(),
    byAgent: byAgent.dearestFirst(),
    side: side.dearestFirst(),
    deltaPct: theirs === 0 ? null : ((ours - theirs) / theirs) * 100,
    recent: records.slice(-RECENT).toReversed(),
  }
}

type Amounts = Omit<UsageSummaryRow, 'key' | 'label' | 'count'>

/**
 * Cost and credits are the call's own, not summed from its lines, so they can differ from what the
 * models' rows add up to.
 */
const amountsOf = ({ lines, usd, credits, reportedUsd = 0 }: CallRecord): Amounts => {
  const tokens = lines.map(line => line.tokens).reduce(addTokens, NO_TOKENS)
  return {
    tokens,
    usd,
    credits,
    reportedUsd,
    unpricedTokens: lines.reduce((sum, line) => sum + unpriced(line), 0),
  }
}

const lineAmounts = (line: CostLine): Amounts => {
  // As in the sum of the whole call.
  const usd = line.usd ?? line.reportedUsd ?? 0
  // A line without a price can still cost what the provider reported; its tokens count as unpriced
  // all the same.
  return {
    tokens: line.tokens,
    usd,
    credits: toCredits(usd),
    reportedUsd: line.reportedUsd ?? 0,
    unpricedTokens: unpriced(line),
  }
}

/**
 * A price of 0 is a price; null alone means that none is known.
 */
const unpriced = ({ usd, tokens }: CostLine) => (usd === null ? totalTokens(tokens) : 0)

class Rows {
  readonly #rows = new Map<string, UsageSummaryRow>()

  /**
   * An absent row is made up but not kept, so the total of no calls is all zeros.
   */
  get(key: string, label: string): UsageSummaryRow {
    const empty = { tokens: NO_TOKENS, usd: 0, credits: 0, reportedUsd: 0, count: 0, unpricedTokens: 0 }
    return this.#rows.get(key) ?? { key, label, ...empty }
  }

  add(key: string, label: string, more: Amounts): void {
    const row = this.get(key, label)
    // The row is replaced, not changed, so one given out before stays as it was. The latest label
    // wins: an agent renamed between calls goes by its newer name.
    this.#rows.set(key, {
      key,
      label,
      tokens: addTokens(row.tokens, more.tokens),
      usd: row.usd + more.usd,
      credits: row.credits + more.credits,
      reportedUsd: row.reportedUsd + more.reportedUsd,
      count: row.count + 1,
      unpricedTokens: row.unpricedTokens + more.unpricedTokens,
    })
  }

  /**
   * Rows of equal cost stay in the order in which their keys first came.
   */
  dearestFirst(): readonly UsageSummaryRow[] {
    return [...this.#rows.values()].toSorted((a, b) => b.usd - a.usd)
  }
}
