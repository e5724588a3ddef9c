/** The channels of the board. */
import { todoCard } from '../office/cardPatch'
import { officeOf } from '../state'
import { handle } from './channels'

export const registerBoard = (): void => {
  handle(
    'todo:create',
    (projectId, note, summary, target) => officeOf(projectId).addTodo(todoCard(summary, note), target).id,
  )
}
