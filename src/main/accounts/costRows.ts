/** The cost log as one long table, "records.csv": a row for each model that took part in a call. */
import type { CostRecord, Tokens } from '../../shared/accounts/costs'
import { csvRow } from '../../shared/basics/csv'

export const RECORD_COLUMNS = [
  'at',
  'time',
  'kind',
  'purpose',
  'paid_by',
  'what',
  'project',
  'project_id',
  'agent_id',
  'card_id',
  'task_id',
  'runtime',
  'model_asked',
  'effort',
  'step',
  'turns',
  'duration_ms',
  'model',
  'input',
  'output',
  'cache_read',
  'cache_write',
  'line_usd',
  'record_usd',
  'reported_usd',
  'unpriced',
  'how',
  'reason',
  'start_step',
  'final_step',
  'connection',
] as const

/** A record's rows, without line ends. What belongs to the whole call stands on the first, so a column adds up. */
export const recordRows = (record: CostRecord): readonly string[] => {
  const common = {
    at: record.at,
    time: new Date(record.at).toISOString(),
    kind: record.kind,
    project: record.project,
    project_id: record.projectId,
    agent_id: record.agentId,
    card_id: record.cardId,
    task_id: record.taskId,
    turns: record.turns,
    duration_ms: record.durationMs,
  }
  if (record.kind === 'outcome') {
    const outcome = {
      what: record.agent,
      how: record.how,
      reason: [record.reason, record.detail].filter(Boolean).join(': '),
      start_step: record.startStep,
      final_step: record.finalStep,
    }
    return [csvRow(RECORD_COLUMNS, { ...common, ...outcome })]
  }
  const call = {
    ...common,
    purpose: record.purpose,
    paid_by: record.paidBy,
    connection: record.connection,
    what: record.what,
    runtime: record.runtime,
    model_asked: record.model,
    effort: record.effort,
    step: record.step,
    unpriced: record.unpriced ? 1 : 0,
  }
  const whole = { record_usd: record.usd, reported_usd: record.reportedUsd }
  const lines = record.lines.map(({ model, tokens, usd }) => ({
    model,
    ...tokenCells(tokens),
    line_usd: usd,
  }))
  return (lines.length ? lines : [{}]).map((line, index) =>
    csvRow(RECORD_COLUMNS, { ...call, ...line, ...(index === 0 && whole) }),
  )
}

/** Token counts as both tables show them. */
export const tokenCells = ({ input, output, cacheRead, cacheWrite5m, cacheWrite1h }: Tokens) => ({
  input,
  output,
  cache_read: cacheRead,
  cache_write: cacheWrite5m + cacheWrite1h,
})
