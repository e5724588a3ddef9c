/** Which cards offer Start. */
import { type BoardCard, isUnstartedColumn } from '../board/board'
import { isPerson } from '../board/people'
import { isDraft } from './tasks'
import type { Tasks } from './taskStates'
import { findTask } from './taskStates'

export const ALREADY_STARTED = "It's already started."

export const hasDraftTask = ({ taskId }: Pick<BoardCard, 'taskId'>, tasks: Tasks): boolean =>
  isDraft(findTask(tasks, taskId)?.status)

/** Whether a card's run was ended on another computer: nothing here has the controls of that run. */
export const wasGivenBack = (
  { column, taskId, stoppedRun }: Pick<BoardCard, 'column' | 'taskId' | 'stoppedRun'>,
  tasks: Tasks,
): boolean =>
  isUnstartedColumn(column) && taskId !== undefined && stoppedRun === taskId && !findTask(tasks, taskId)

/** Whether Start shows on a card. One whose task has run keeps the controls of that run. */
export const canStart = (
  card: Pick<BoardCard, 'column' | 'assignee' | 'assigning' | 'taskId' | 'stoppedRun'>,
  tasks: Tasks = [],
): boolean => {
  if (!isUnstartedColumn(card.column)) return false
  if (isPerson(card.assignee) || card.assigning) return false
  return !card.taskId || hasDraftTask(card, tasks) || wasGivenBack(card, tasks)
}
