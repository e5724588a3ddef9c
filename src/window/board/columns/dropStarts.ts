import type { BoardCard, BoardColumn } from '../../../shared/board/board'
import { isActiveTask } from '../../../shared/tasks/tasks'
import { findTask, isFinished } from '../../../shared/tasks/taskStates'
import type { OfficeState } from '../../app/state/officeState'
import { tasksById } from '../../app/state/taskList'

/** What is said of a held card before it is dropped on a column: in Doing its agent begins at once, and costs money. */
export const dropStarts = (
  card: BoardCard,
  column: BoardColumn | undefined,
  office: Pick<OfficeState, 'agents' | 'tasks'>,
): string | undefined => {
  const tasks = tasksById(office.tasks)
  const isAtWork = isActiveTask(findTask(tasks, card.taskId)?.status)
  if (column !== 'doing' || card.column === column || isAtWork || isFinished(card, tasks)) return undefined
  const agent = office.agents.find(({ id }) => id === card.assignee)
  return agent && `Starts ${agent.name}`
}
