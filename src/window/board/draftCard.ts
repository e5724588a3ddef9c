/** Drafts of tasks as cards, and what became of them in words. */
import type { BoardCard } from '../../shared/board/board'
import type { Task, TaskStatus } from '../../shared/tasks/tasks'
import { taskWord } from '../../shared/standing/taskWords'
import { wasStopped } from '../../shared/tasks/taskStates'
import type { Tone } from '../ui/signs/Chip'
import { columnTitle } from '../markdown/cardLinks'
import { money } from './sprintFormats'

/** A draft without a card of its own, in the form that card views show. */
export const draftAsCard = (task: Task): BoardCard => {
  const { id, title, brief, agentId, fromId = '', createdAt, updatedAt } = task
  const { problem, solution, doneWhen, files, scope } = task
  // The brief serves as the description and the id is still the task's, not a card's. Column,
  // order and noteIds are fixed values, since a draft has no place on the board yet.
  return {
    id,
    title,
    description: brief,
    column: 'todo',
    order: 0,
    noteIds: [],
    assignee: agentId,
    createdBy: fromId,
    createdAt,
    updatedAt,
    problem,
    solution,
    doneWhen,
    files,
    scope,
  }
}

export const draftOutcome = (
  task: Pick<Task, 'status' | 'result'>,
  card: Pick<BoardCard, 'column'> | undefined,
  focused = false,
): string => {
  const { status } = task
  // This has to come before the switch, where a queued task would get its general word from
  // taskWord.
  if (focused && status === 'queued') return 'Up next'
  switch (status) {
    case 'carded':
      // Without the card the text can't name a column. With a card whose column has no title it
      // reads 'Added to the board'.
      return card ? `Added to ${columnTitle(card.column) ?? 'the board'}` : 'On the board'
    case 'running':
      return 'Running'
    case 'declined':
      return 'Dismissed'
    default:
      return taskWord(task)
  }
}

/** The colour of how a task stands. */
export const taskTone = (task: Pick<Task, 'status' | 'result'>): Tone | undefined =>
  task.status === 'failed' && wasStopped(task) ? undefined : STATUS_TONE[task.status]

/**
 * A status that isn't listed, such as carded or declined, has no tone. Nor has a failed task that
 * was stopped, which taskTone sorts out before it looks here.
 */
const STATUS_TONE: Readonly<Partial<Record<TaskStatus, Tone>>> = {
  proposed: 'warn',
  queued: 'info',
  running: 'info',
  waiting: 'info',
  input: 'warn',
  done: 'ok',
  failed: 'danger',
}

/**
 * Zero gives no text either, just like an unknown estimate.
 */
export const estimateText = (usd: number | undefined): string | undefined =>
  usd ? `~${money(usd)}` : undefined
