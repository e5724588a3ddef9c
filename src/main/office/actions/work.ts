/** Drafts, queued tasks, cards and sprints. */
import type { CardAction, SprintAction, TaskAction } from '../../../shared/channels/actions'
import { planPrompt } from '../../../shared/planning/sprintPrompts'
import { appView } from '../../basics/appView'
import type { Handlers } from './handlers'

/**
 * Three tables carry out what the window asks for tasks, cards and sprints, each keyed by the
 * action's type. Nearly every entry hands its fields to one office method. The few with steps of
 * their own clear the inbox, save a card that may have moved as well, or put a planning request in
 * the lead's queue. Whatever changes lives in the office, and the order of steps matters most when
 * a card is saved.
 */
export const TASK_ACTIONS: Handlers<TaskAction> = {
  // The default comes first in the spread, so an action that says `joinSprint: false` keeps its
  // false.
  task_decision: (office, action) => office.decideTask({ joinSprint: true, ...action }),
  task_card: (office, { taskId, column, ...how }) => office.cardTask(taskId, column, how),
  task_brief: (office, { taskId, brief }) => office.rebriefDraft(taskId, brief),
  task_draft: (office, { taskId, draft }) => office.reviseDraft(taskId, draft),
  card_merge: (office, action) => office.mergeIntoCard(action),
  task_reorder: (office, { taskId, beforeTaskId }) => office.reorderTask(taskId, beforeTaskId),
  task_promote: (office, { taskId }) => office.promoteTask(taskId),
  task_remove: (office, { taskId }) => office.removeQueuedTask(taskId),
  task_retry: (office, { taskId }) => office.retryTask(taskId),
  inbox_dismiss: (office, { id }) => {
    // Without an id, all items that are `ok` go and the failed ones stay; with an id, just that
    // item goes, failed or not. From A (ok) and B (failed), no id leaves B, and B's id leaves A.
    const items = office.state.taskInbox.filter(item => (id === undefined ? !item.ok : item.id !== id))
    office.state.taskInbox = items
    office.emit({ type: 'inbox', items })
    office.persist()
  },
}

export const CARD_ACTIONS: Handlers<CardAction> = {
  card_save: (office, { card }) => {
    // It was sent before the window heard of the delete, and would make the card anew.
    if (office.board.isGone(card.id)) return
    const { column, ...rest } = card
    // Looked up before the save, because the move is recognised by comparing the sent column with
    // the old one.
    const before = office.board.get(card.id)
    // A new card has no `before`, so it never counts as moving: its column is saved along with the
    // rest.
    const isMoving = before !== undefined && column !== undefined && column !== before.column
    // For a move the column is held back here and goes through `userMoveCard` next, the same way
    // as `card_move`. Saved with the other fields, it would bypass that method.
    office.editFinished(isMoving ? rest : card)
    if (isMoving) office.userMoveCard(before.id, column)
    if (before) office.landRenamed(before)
    office.pumpSprints()
  },
  card_move: (office, { id, column, beforeId }) => office.userMoveCard(id, column, beforeId),
  card_delete: (office, { id }) => office.deleteCard(id),
  card_delegate: (office, { id, agentId }) => office.startWith(id, agentId),
  cards_delegate: (office, { ids, agentId }) => {
    for (const id of ids) office.startWith(id, agentId)
  },
  card_answer: (office, { id, answer }) => office.answerCard(id, answer),
  card_review: (office, { id, decision, note }) => office.decideReview(id, decision, note),
  card_comment: (office, { id, text }) => office.commentOnCard(id, text),
  card_revision: (office, { id, how }) => office.decideRevision(id, how),
  card_check: (office, { id }) => office.haveItChecked(id),
  card_checks: (office, { id }) => office.checkCard(id),
  card_plan: (office, { id }) => office.planCard(id),
  card_plan_decide: (office, { id, choice }) => office.decideCardPlan(id, choice),
  // In the simple view `merge` is the one way to land a card that gets through; any other is
  // refused before `landCard` is called.
  card_land: (office, { id, how }) =>
    appView() === 'simple' && how !== 'merge' ? office.refuseInFocused() : office.landCard(id, how),
  card_undo: (office, { id }) => office.undoCard(id),
  card_revert: (office, { id }) => office.revertCard(id),
  card_save_edits: (office, { id }) => office.saveEditsAndMerge(id),
  cards_merge: (office, { cardIds, draft }) => office.mergeCards(cardIds, draft),
  cards_split: (office, { cardId, children }) => office.splitCard(cardId, children),
  cards_bundle: (office, { cardIds }) => office.bundleCards(cardIds),
  blocker_retry: (office, { cardId }) => office.retryBlocker(cardId),
  blocker_done: (office, { cardId }) => office.blockerDone(cardId),
  wait_stop: (office, { id }) => office.stopWaiting(id),
}

export const SPRINT_ACTIONS: Handlers<SprintAction> = {
  sprint_plan_request: (office, action) => {
    const lead = office.mustGet(office.leadId)
    // A goal of nothing but spaces becomes undefined, so the chat message and the prompt both
    // treat it as no goal.
    const goal = action.goal?.trim() || undefined
    office.addMessage(lead.info.id, {
      kind: 'user',
      text: goal ? `Plan a sprint: ${goal}` : 'Plan a sprint.',
    })
    // The chat shows the short request above, while the lead works from the longer text that
    // `planPrompt` builds.
    office.enqueue(lead, { prompt: planPrompt(goal), source: 'user', purpose: 'plan' })
  },
  sprint_save: (office, { sprint }) => office.saveSprint(sprint),
  sprint_start: (office, { id }) => office.startSprint(id),
  sprint_close: (office, { id }) => office.closeSprint(id),
  retro_decide: (office, { sprintId, agentId, accept }) => office.decideRetro(sprintId, agentId, accept),
}
