/** The channels of the board. */
import { rewriteBrief } from '../../shared/board/rewriteBrief'
import { officeOf } from '../app/state'
import { todoCard } from '../office/board/cardPatch'
import { askRewrite } from '../office/turns/oneShotCalls'
import { handle } from './channels'

export const registerBoard = (): void => {
  handle('brief:rewrite', (brief, instruction) => rewriteBrief(brief, instruction, askRewrite))
  handle(
    'todo:create',
    (projectId, note, summary, target) => officeOf(projectId).addTodo(todoCard(summary, note), target).id,
  )
  handle('card:start', (projectId, cardId, force) => officeOf(projectId).startCardFromBoard(cardId, force))
  handle('card:flesh-out', (projectId, cardId) => officeOf(projectId).fleshOutCard(cardId))
  handle('card:accept-draft', (projectId, cardId) => officeOf(projectId).acceptDraft(cardId))
  handle('card:discard-draft', (projectId, cardId) => officeOf(projectId).discardDraft(cardId))
}
