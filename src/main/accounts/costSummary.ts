/** What all recorded calls add up to, by project, purpose, model, payer, connection and card: "summary.csv". */
import { paidBy, sidePurpose } from '../../shared/accounts/costPurpose'
import type { CallRecord, CostRecord, OfProject, OutcomeRecord, Tokens } from '../../shared/accounts/costs'
import { addTokens, NO_TOKENS } from '../../shared/accounts/pricing'
import { tokenCells } from './costRows'
import { csvRow } from '../../shared/basics/csv'

/**
 * One row of a table as a running sum, changed in place with each record. The card fields stay
 * absent except on rows that an outcome has reached.
 */
type Totals = {
  key: string
  project?: string | undefined
  project_id?: string | undefined
  calls: number
  turns: number
  tokens: Tokens
  usd: number
} & Partial<CardFields>

/** What only a card has. */
type CardFields = {
  /** How its last task ended, and why. */
  outcome: string
  startStep: string | undefined
  finalStep: string | undefined
}

/** By an id of its own: two projects, or their cards, may have the same name. */
type Table = Map<string, Totals>

/** The tables in their order in the file. */
const GROUPS = ['project', 'purpose', 'model', 'paid_by', 'connection', 'card'] as const

type Summary = Readonly<Record<(typeof GROUPS)[number], Table>>

export const newSummary = (): Summary => ({
  project: new Map(),
  purpose: new Map(),
  model: new Map(),
  paid_by: new Map(),
  connection: new Map(),
  card: new Map(),
})

/** Counts one more record. */
export const addToSummary = (summary: Summary, record: CostRecord): void =>
  record.kind === 'outcome' ? addOutcome(summary, record) : addCall(summary, record)

/**
 * An outcome adds no calls, turns or money, since its calls have been counted as records of their
 * own. One without a card leaves no trace here, and a card that had no calls gets a row of zeros.
 */
const addOutcome = ({ card }: Summary, outcome: OutcomeRecord) => {
  const { cardId, how, reason, startStep, finalStep } = outcome
  if (!cardId) return
  const totals = totalsOf(card, cardId, outcome)
  totals.outcome = reason ? `${how} (${reason})` : how
  // The first known start and the last known end win. Outcomes with steps a to b, then b to
  // nothing, leave the row at a and b.
  totals.startStep ??= startStep
  totals.finalStep = finalStep ?? totals.finalStep
}

/**
 * Adds the same call to several tables, so each table is a different view of the same money and
 * the tables must not be added together.
 */
const addCall = (summary: Summary, record: CallRecord) => {
  const { kind, what, project = '(none)', cardId, lines, turns = 0, usd } = record
  const purpose = record.purpose ?? (kind === 'side' ? sidePurpose(what) : '(unknown)')
  // Starting from NO_TOKENS lets a call without lines count with zero tokens.
  const tokens = lines.map(line => line.tokens).reduce(addTokens, NO_TOKENS)
  const call = { turns, tokens, usd }
  add(totalsOf(summary.project, project, record), call)
  add(totalsOf(summary.purpose, purpose), call)
  add(totalsOf(summary.paid_by, record.paidBy ?? paidBy(kind, what)), call)
  add(totalsOf(summary.connection, record.connection ?? '(unknown)'), call)
  if (cardId) add(totalsOf(summary.card, cardId, record), call)
  // Here a line counts as a call: one with two models adds 1 to its project but 1 to each model.
  // The turns belong to the whole call, so they stay 0.
  for (const line of lines) {
    add(totalsOf(summary.model, line.model), {
      turns: 0,
      tokens: line.tokens,
      usd: line.usd ?? line.reportedUsd ?? 0,
    })
  }
}

/**
 * Finds a row or starts one. Project "p1" and key "c7" share the id "p1/c7", while purposes,
 * payers, connections and models pass no project and use the bare key. In the project table the
 * name is part of the id, so a renamed project begins a second row.
 */
const totalsOf = (table: Table, key: string, { project, projectId }: OfProject = {}): Totals => {
  const id = projectId === undefined ? key : `${projectId}/${key}`
  const known = table.get(id)
  if (known) return known
  const totals = { key, project, project_id: projectId, calls: 0, turns: 0, tokens: NO_TOKENS, usd: 0 }
  table.set(id, totals)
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
  'project_id',
] as const

/** The whole file; within each table the dearest comes first. */
export const summaryCsv = (summary: Summary): string => {
  // Rows of equal cost keep the order in which they first appeared, because the sort is stable.
  const rows = GROUPS.flatMap(group =>
    [...summary[group].values()]
      .toSorted((a, b) => b.usd - a.usd)
      .map(({ tokens, startStep, finalStep, ...totals }) =>
        csvRow(SUMMARY_COLUMNS, {
          group,
          ...totals,
          ...tokenCells(tokens),
          start_step: startStep,
          final_step: finalStep,
        }),
      ),
  )
  // The empty last entry ends the file with a line break, even when there are no rows.
  return [SUMMARY_COLUMNS.join(), ...rows, ''].join('\n')
}
