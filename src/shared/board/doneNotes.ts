/** What is said of finished jobs. */
import { type BoardCard, wasReplaced } from './board'
import { isPerson, personName } from './people'

/** Of one that the owner took although it never passed its check. */
export const NOT_CHECKED_NOTE = 'Done · not checked'

/** Of one that was closed with its work still on its own branch. */
export const NOT_MERGED_NOTE = 'Closed · not merged'

/** Of one on its own branch, which had nothing to merge. */
export const NO_CHANGES_NOTE = 'Done · changed no files'

/** Of one that neither the checker nor the manager could get passed. */
export const REVIEW_GAVE_UP = "Your checker and manager couldn't get this ready."

/** Of any other, with what its worker wasn't sure about. */
export const doneNoteFor = ({ unsure }: Pick<BoardCard, 'unsure'>, worker: string | undefined): string =>
  unsure?.trim() ? `Done · ${worker ?? 'The hire'} wasn't sure about ${unsure}` : 'Done'

/** Whether the owner ended a job without taking its work. */
export const wasCancelled = ({ doneNote = '' }: Pick<BoardCard, 'doneNote'>): boolean =>
  doneNote === 'Unfinished' || doneNote.startsWith('Closed')

/** Who did a finished job, in words, where that was a person. What has landed is an agent's work, whoever has the card. */
export const doneByPerson = (card: Partial<BoardCard>): string | undefined => {
  const { column, assignee, landedAs } = card
  if (column !== 'done' || landedAs || wasCancelled(card) || wasReplaced(card)) return undefined
  if (!isPerson(assignee)) return undefined
  return `${assignee === 'me' ? 'You' : personName(assignee)} did it`
}
