/** What the window asks of an office: each action's type names the function that carries it out. */
import type { OfficeAction } from '../../shared/actions'
import type { Office } from './office'

/**
 * Picks the one member of the union with this type, so each handler sees the fields of its own
 * action.
 */
type ActionOf<Type extends OfficeAction['type']> = Extract<OfficeAction, { readonly type: Type }>

/**
 * The keys are optional, so the compiler doesn't ask for a handler when a new action type is
 * added.
 */
type Handlers = { readonly [Type in OfficeAction['type']]?: (office: Office, action: ActionOf<Type>) => void }

const HANDLERS: Handlers = {
  send: (office, { agentId, text }) => {
    if (text.trim()) office.sendUserMessage(agentId, text.trim())
  },
  trust_folder: (office, { trusted }) => office.trustFolder(trusted),
  // An agent without a turn under way has no `abort`, and nothing happens.
  stop: (office, { agentId }) => office.mustGet(agentId).abort?.abort(),
  turn_undo: (office, { turnId }) => office.undoTurn(turnId),

  card_save: (office, { card }) => {
    const { column, ...rest } = card
    const before = office.board.get(card.id)
    const isMoving = before !== undefined && column !== undefined && column !== before.column
    // For a move the column is left out, so the edit doesn't place the card and `userMoveCard`
    // below does so by its own rules. A new card keeps its column.
    office.editFinished(isMoving ? rest : card)
    if (isMoving) office.userMoveCard(before.id, column)
    office.pumpSprints()
  },
  card_move: (office, { id, column, beforeId }) => office.userMoveCard(id, column, beforeId),
  card_delete: (office, { id }) => office.deleteCard(id),

  note_save: (office, { note }) => void office.saveNote(note),
  note_delete: (office, { id }) => office.deleteNote(id),
}

export const actionsMethods = {
  /** Carries out one action of the window. Its effects reach the window as events. */
  act(this: Office, action: OfficeAction): void {
    // An inherited name such as 'toString' is no action, though a plain lookup would find a
    // function for it.
    if (!Object.hasOwn(HANDLERS, action.type)) return
    const handler = HANDLERS[action.type] as ((office: Office, action: OfficeAction) => void) | undefined
    handler?.(this, action)
  },
}
