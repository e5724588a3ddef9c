/** An edit that the lead proposes: what it would make of its card, and the actions that make it so. */
import type { BoardCard } from '../../../shared/board/board'
import { syncSections } from '../../../shared/board/briefs'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { CardEdit } from '../../../shared/chat/chat'
import type { Task } from '../../../shared/tasks/tasks'

/** The card with the brief that the edit leaves it. It takes the same steps as `editActions`, by the engine's own rule. */
export const withEditedBrief = (card: BoardCard, { description, doneWhen }: CardEdit): BoardCard =>
  [description !== undefined && { description }, doneWhen !== undefined && { doneWhen }].reduce(
    (now, patch) => (patch ? syncSections({ ...now, ...patch }, patch, now.description) : now),
    card,
  )

/**
 * A Done when rebuilds the description from the sections that are there, so a new description goes first. The column
 * goes last, since a move may start the work.
 */
export const editActions = (
  edit: CardEdit,
  card: BoardCard | undefined,
  task: Task | undefined,
): readonly OfficeAction[] => {
  const { description, ...rest } = edit
  const { doneWhen } = edit
  const draft = task?.status === 'proposed' ? task : undefined
  const actions: OfficeAction[] = []
  if (description !== undefined) {
    if (card) actions.push({ type: 'card_save', card: { id: card.id, description } })
    if (draft) actions.push({ type: 'task_brief', taskId: draft.id, brief: description })
  }
  // A draft that takes a card over keeps its own brief until it runs.
  if (draft && doneWhen !== undefined && (!card || draft.cardId === card.id)) {
    actions.push({ type: 'task_draft', taskId: draft.id, draft: { doneWhen } })
  }
  if (card && Object.keys(rest).length) actions.push({ type: 'card_save', card: { id: card.id, ...rest } })
  return actions
}
