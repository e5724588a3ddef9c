/** What each task has cost, and the record of how it ended. */
import type { CostRecord, OutcomeRecord } from '../../shared/accounts/costs'
import type { Timestamp } from '../../shared/basics/timestamp'

/** What the calls of one task add up to. */
export type TaskCost = { readonly usd: number; readonly turns: number; readonly firstAt: Timestamp }

/** What is told of a task's outcome; the rest follows from the task's calls. */
export type Outcome = Omit<OutcomeRecord, 'kind' | 'at' | 'usd' | 'turns' | 'durationMs'>

/** Adds a call to its task. */
export const addToTask = (tasks: Map<string, TaskCost>, record: CostRecord): void => {
  const { kind, taskId, usd, turns = 0, at } = record
  if (kind === 'outcome' || !taskId) return
  const before = tasks.get(taskId) ?? { usd: 0, turns: 0, firstAt: at }
  tasks.set(taskId, {
    usd: before.usd + usd,
    turns: before.turns + turns,
    firstAt: Math.min(before.firstAt, at),
  })
}

export const outcomeRecord = (
  outcome: Outcome & { readonly at: Timestamp },
  cost: TaskCost | undefined,
): OutcomeRecord => ({
  ...outcome,
  kind: 'outcome',
  usd: cost?.usd ?? 0,
  turns: cost?.turns ?? 0,
  ...(cost && { durationMs: Math.max(0, outcome.at - cost.firstAt) }),
})
