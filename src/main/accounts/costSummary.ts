/** What all recorded calls add up to, by project, purpose, model, payer and card: "summary.csv". */
import { paidBy, sidePurpose } from '../../shared/accounts/costPurpose'
import type { CallRecord, CostRecord, OutcomeRecord, Tokens } from '../../shared/accounts/costs'
import { addTokens, NO_TOKENS } from '../../shared/accounts/pricing'
import { tokenCells } from './costRows'
import { csvRow } from '../../shared/basics/csv'

type Totals = { calls: number; turns: number; tokens: Tokens; usd: number } & Partial<CardFields>

/** What only a card has. */
type CardFields = {
  project: string | undefined
  /** How its last task ended, and why. */
  outcome: string
  startStep: string | undefined
  finalStep: string | undefined
}

type Table = Map<string, Totals>

/** The tables in their order in the file. */
const GROUPS = ['project', 'purpose', 'model', 'paid_by', 'card'] as const

export type Summary = Readonly<Record<(typeof GROUPS)[number], Table>>

export const newSummary = (): Summary => ({
  project: new Map(),
  purpose: new Map(),
  model: new Map(),
  paid_by: new Map(),
  card: new Map(),
})

/** Counts one more record. */
export const addToSummary = (summary: Summary, record: CostRecord): void =>
  record.kind === 'outcome' ? addOutcome(summary, record) : addCall(summary, record)

const addOutcome = ({ card }: Summary, outcome: OutcomeRecord) => {
  const { cardId, project, how, reason, startStep, finalStep } = outcome
  if (!cardId) return
  const totals = totalsOf(card, cardId, project)
  totals.outcome = reason ? `${how} (${reason})` : how
  totals.startStep ??= startStep
  totals.finalStep = finalStep ?? totals.finalStep
}

const addCall = (summary: Summary, record: CallRecord) => {
  const { kind, what, project, cardId, lines, turns = 0, usd } = record
  const purpose = record.purpose ?? (kind === 'side' ? sidePurpose(what) : '(unknown)')
  const tokens = lines.map(line => line.tokens).reduce(addTokens, NO_TOKENS)
  const call = { turns, tokens, usd }
  add(totalsOf(summary.project, project ?? '(none)'), call)
  add(totalsOf(summary.purpose, purpose), call)
  add(totalsOf(summary.paid_by, record.paidBy ?? paidBy(kind, what)), call)
  if (cardId) add(totalsOf(summary.card, cardId, project), call)
  for (const line of lines) {
    add(totalsOf(summary.model, line.model), {
      turns: 0,
      tokens: line.tokens,
      usd: line.usd ?? line.reportedUsd ?? 0,
    })
  }
}

const totalsOf = (table: Table, key: string, project?: string): Totals => {
  const totals = table.get(key) ?? { calls: 0, turns: 0, tokens: NO_TOKENS, usd: 0, project }
  table.set(key, totals)
  return totals
}

const add = (totals: Totals, call: Pick<Totals, 'turns' | 'tokens' | 'usd'>) => {
  totals.calls += 1
  totals.turns += call.turns
  totals.tokens = addTokens(totals.tokens, call.tokens)
  totals.usd += call.usd
}

const SUMMARY_COLUMNS = [
  'group',
  'key',
  'project',
  'calls',
  'turns',
  'input',
  'output',
  'cache_read',
  'cache_write',
  'usd',
  'outcome',
  'start_step',
  'final_step',
] as const

/** The whole file; within each table the dearest comes first. */
export const summaryCsv = (summary: Summary): string => {
  const rows = GROUPS.flatMap(group =>
    [...summary[group]]
      .toSorted(([, a], [, b]) => b.usd - a.usd)
      .map(([key, { tokens, startStep, finalStep, ...totals }]) =>
        csvRow(SUMMARY_COLUMNS, {
          group,
          key,
          ...totals,
          ...tokenCells(tokens),
          start_step: startStep,
          final_step: finalStep,
        }),
      ),
  )
  return [SUMMARY_COLUMNS.join(), ...rows, ''].join('\n')
}
