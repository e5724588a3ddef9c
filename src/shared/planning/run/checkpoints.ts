/** When a run stops to show its work, and what it shows then. */
import { shorten } from '../../basics/cutText'
import type { BoardCard } from '../../board/board'
import { type Board, lookupIn } from '../../board/cardIndex'
import { openingLine } from '../../documents/withoutMarks'
import type { Task } from '../../tasks/tasks'
import type { AutopilotRun, CheckpointResult, PlanEntry } from '../autopilot'
import { entriesOf, entryCost, phaseGroups, runCost } from './runRules'

export type DueCheckpoint = Pick<CheckpointResult, 'kind' | 'sprintId'> & {
  /** The cards that are done and weren't shown yet. */
  readonly cardIds: readonly string[]
}

/**
 * The checkpoint that is due, if any. `pending` says whether a phase still has cards going or to go. After the last work
 * there is none: the run's summary shows that.
 */
export const dueCheckpoint = (
  run: AutopilotRun,
  board: Board,
  pending: (entries: readonly PlanEntry[]) => boolean,
): DueCheckpoint | undefined => {
  const { checkpointMode = 'phase', checked = [], plan } = run
  if (checkpointMode === 'none') return undefined
  const cards = lookupIn(board)
  const fresh = (entries: readonly PlanEntry[]): readonly string[] =>
    entries.flatMap(({ cardId }) =>
      cards.get(cardId)?.column === 'done' && !checked.includes(cardId) ? cardId : [],
    )
  const hasWork = ({ cardId, tag, skipped }: PlanEntry): boolean =>
    tag === 'auto' && !skipped && (cards.get(cardId)?.column ?? 'done') !== 'done'

  if (checkpointMode === 'card') {
    const cardIds = fresh(plan)
    return cardIds.length && plan.some(hasWork) ? { kind: 'card', cardIds } : undefined
  }
  const groups = phaseGroups(run)
  for (const [index, { sprintId, entries }] of groups.entries()) {
    if (pending(entries)) return undefined
    const cardIds = fresh(entries)
    const goesOn = groups.slice(index + 1).some(later => later.entries.some(hasWork))
    if (cardIds.length && goesOn) return { kind: 'phase', sprintId, cardIds }
  }
  return undefined
}

export const checkpointResults = (
  run: AutopilotRun,
  { kind, sprintId, cardIds }: DueCheckpoint,
  board: Board,
  taskOf: (card: BoardCard) => Task | undefined,
): CheckpointResult => {
  const all = lookupIn(board)
  const cards = cardIds.flatMap(cardId => {
    const [card, entry] = [all.get(cardId), entriesOf(run.plan).get(cardId)]
    if (!card || !entry) return []
    const task = taskOf(card)
    const files = task?.changedFiles ?? []
    return { cardId, title: card.title, outcome: outcomeOf(task), files, costUsd: entryCost(entry, card) }
  })
  const title = run.sprints?.find(({ id }) => id === sprintId)?.goal ?? cards[0]?.title ?? ''
  return { at: Date.now(), kind, sprintId, title, cards, spentUsd: runCost(run, all), capUsd: run.budgetUsd }
}

const LONGEST_OUTCOME = 140

/** The first line of a report that says something. */
const outcomeOf = (task: Task | undefined): string => {
  const line = openingLine(task?.result ?? '')
  if (!line) return task?.outcome?.note ?? 'Done.'
  return shorten(line, LONGEST_OUTCOME)
}
