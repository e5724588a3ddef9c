/**
 * What cards, sprints and months cost. An actual cost comes from metering's records alone: without a record there is
 * no figure, which is not the same as 0.
 */
import type { AgentInfo } from '../agents/agents'
import { nameInId } from '../agents/hires'
import { csvRow } from '../basics/csv'
import { grouped, sum, unique } from '../basics/lists'
import { localDay } from '../basics/localDay'
import { roundToCents } from '../basics/roundToCents'
import type { Timestamp } from '../basics/timestamp'
import type { BoardCard } from '../board/board'
import type { ChangelogEntry } from '../board/changelog'
import { type CallRecord, lacksPrice } from './costs'
import { toCredits } from './pricing'

/** The middle of the $75 to $150 that freelancers charge. */
export const FREELANCER_USD_PER_HOUR = 112.5

type Metered = Pick<CallRecord, 'cardId' | 'at' | 'usd' | 'unpriced' | 'reportedUsd' | 'lines'>

/** The sum of the cards' estimates, and how many cards have none. */
export const sprintEstimate = (
  cards: readonly BoardCard[],
): { readonly usd: number; readonly missing: number } => {
  const known = cards.flatMap(({ estimate }) => (typeof estimate?.usd === 'number' ? estimate.usd : []))
  return { usd: roundToCents(sum(known)), missing: cards.length - known.length }
}

type CardActual = {
  readonly usd: number
  /** The one that cost most comes first. */
  readonly models: readonly string[]
  readonly unpriced: boolean
}

export const actualsByCard = (records: readonly Metered[]): ReadonlyMap<string, CardActual> => {
  const actuals = new Map<string, CardActual>()
  for (const [cardId, own] of grouped(records, record => record.cardId)) {
    if (!cardId) continue
    const byModel = grouped(
      own.flatMap(({ lines }) => lines),
      ({ model }) => model,
    )
    const models = [...byModel]
      .map(([model, lines]) => ({ model, usd: sum(lines.map(line => line.usd ?? line.reportedUsd ?? 0)) }))
      .toSorted((a, b) => b.usd - a.usd)
      .map(({ model }) => model)
    // Any coarser, it would be a cent off the same card's figure on the board now and then.
    const usd = toCredits(spent(own)) / 1_000_000
    actuals.set(cardId, { usd, models, unpriced: own.some(lacksPrice) })
  }
  return actuals
}

export type CostRow = {
  readonly cardId: string
  readonly title: string
  readonly agent: string
  readonly model: string
  readonly estimateUsd?: number
  readonly actualUsd?: number
  /** Some of its tokens have no price, so the real cost is higher. */
  readonly partial?: true
}

export const sprintCostRows = (
  cards: readonly BoardCard[],
  agents: readonly Pick<AgentInfo, 'id' | 'name'>[],
  actuals: ReadonlyMap<string, CardActual>,
): readonly CostRow[] =>
  cards.map(({ id, title, assignee = '', estimate }) => {
    const actual = actuals.get(id)
    return {
      cardId: id,
      title,
      agent: agents.find(agent => agent.id === assignee)?.name ?? nameInId(assignee.replace(/^person:/, '')),
      model: actual?.models.join(', ') ?? '',
      ...(typeof estimate?.usd === 'number' && { estimateUsd: estimate.usd }),
      ...actualFields(actual),
    }
  })

const actualFields = (actual: CardActual | undefined): Pick<CostRow, 'actualUsd' | 'partial'> => ({
  ...(actual && { actualUsd: actual.usd }),
  ...(actual?.unpriced && { partial: true }),
})

const COLUMNS = ['Card', 'Agent', 'Model', 'Estimate (USD)', 'Actual (USD)'] as const

export const costRowsCsv = (rows: readonly CostRow[], { model = true } = {}): string => {
  const columns = COLUMNS.filter(column => model || column !== 'Model')
  const lines = rows.map(row =>
    csvRow<(typeof COLUMNS)[number]>(columns, {
      Card: row.title,
      Agent: row.agent,
      Model: row.model,
      'Estimate (USD)': row.estimateUsd?.toFixed(2),
      'Actual (USD)': row.actualUsd?.toFixed(2),
    }),
  )
  return [columns.join(), ...lines, ''].join('\r\n')
}

const freelancerHours = (usd: number): number => Math.round((usd * 10) / FREELANCER_USD_PER_HOUR) / 10

/** The month of a moment where this computer is, as YYYY-MM. */
const monthOf = (at: Timestamp): string => localDay(at).slice(0, 7)

type ShippedCard = {
  readonly cardId: string
  readonly title: string
  /** Its last finish in the month. */
  readonly at: Timestamp
  /** All that it cost, in whichever month. */
  readonly actualUsd?: number
  /** As in a sprint's report. */
  readonly partial?: true
}

export type MonthlyReport = {
  readonly month: string
  /** Oldest first. */
  readonly shipped: readonly ShippedCard[]
  readonly costUsd?: number
  readonly hours?: number
  /** Some tokens have no price, so the real cost is higher. */
  readonly partial?: true
  /** So it is where the month's first calls aren't kept any more. */
  readonly isCut?: true
}

export const monthlyReport = (
  month: string,
  changelog: readonly ChangelogEntry[],
  records: readonly Metered[],
  keptSince?: Timestamp,
): MonthlyReport => {
  const actuals = actualsByCard(records)
  const shipped = new Map<string, ShippedCard>()
  const finishes = changelog.filter(({ kind, at }) => kind === 'finished' && monthOf(at) === month)
  for (const { cardId, cardTitle, at } of finishes.toSorted((a, b) => a.at - b.at)) {
    if (!cardId) continue
    shipped.delete(cardId)
    shipped.set(cardId, { cardId, title: cardTitle ?? cardId, at, ...actualFields(actuals.get(cardId)) })
  }
  const own = records.filter(({ at }) => monthOf(at) === month)
  const costUsd = roundToCents(spent(own))
  return {
    month,
    shipped: [...shipped.values()],
    ...(own.length > 0 && { costUsd, hours: freelancerHours(costUsd) }),
    ...(own.some(lacksPrice) && { partial: true }),
    ...(keptSince !== undefined && monthOf(keptSince) === month && { isCut: true }),
  }
}

/** This month and all in which something was finished or spent, newest first. */
export const reportMonths = (
  changelog: readonly ChangelogEntry[],
  records: readonly Metered[],
  now: Timestamp = Date.now(),
): readonly string[] => {
  const dated = [{ at: now }, ...changelog.filter(({ kind }) => kind === 'finished'), ...records]
  return unique(dated.map(({ at }) => monthOf(at)))
    .toSorted()
    .toReversed()
}

const spent = (records: readonly Metered[]): number => sum(records.map(({ usd }) => usd))
