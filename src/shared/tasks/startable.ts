/** Which cards offer Start. */
import type { BoardCard } from '../board/board'
import { isPerson } from '../board/people'
import type { TaskStatus } from './tasks'
import type { Tasks } from './taskStates'
import { findTask } from './taskStates'

export const ALREADY_STARTED = "It's already started."

/** The lead's proposal, and one that was put on the board. Either runs with its card's brief of that moment. */
const DRAFT_STATUSES: ReadonlySet<TaskStatus> = new Set(['proposed', 'carded'])

export const hasDraftTask = ({ taskId }: Pick<BoardCard, 'taskId'>, tasks: Tasks): boolean => {
  const task = findTask(tasks, taskId)
  return task !== undefined && DRAFT_STATUSES.has(task.status)
}

/**
 * Whether Start shows on a card. One whose task has run keeps the controls of that run, and one in Doing that nobody is on
 * has yet to begin.
 */
export const canStart = (
  card: Pick<BoardCard, 'column' | 'assignee' | 'assigning' | 'taskId' | 'bundledWith'>,
  tasks: Tasks = [],
): boolean => {
  if (card.column === 'doing') return !(card.assignee ?? card.taskId ?? card.bundledWith) && !card.assigning
  if (card.column !== 'todo' && card.column !== 'backlog') return false
  if (isPerson(card.assignee) || card.assigning) return false
  return !card.taskId || hasDraftTask(card, tasks)
}
