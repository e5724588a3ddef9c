/** What is said of finished jobs. */
import { type BoardCard, wasReplaced } from './board'
import { isPerson, personName } from './people'

/** Of one that the owner took although it never passed its check. */
export const NOT_CHECKED_NOTE = 'Done · not checked'

/** Of one that was closed with its work still on its own branch. */
export const NOT_MERGED_NOTE = 'Closed · not merged'

/** Of one on its own branch, which had nothing to merge. */
export const NO_CHANGES_NOTE = 'Done · changed no files'

/** Of one that a person did themselves after an agent, whose work is kept aside. */
export const withoutNote = (agent: string): string => `Done · without ${agent}'s work`

const WITHOUT = /^Done · without [^]+'s work$/

/** Of one that neither the checker nor the manager could get passed. */
export const REVIEW_GAVE_UP = "Your checker and manager couldn't get this ready."

/** Of any other, with what its worker wasn't sure about. */
export const doneNoteFor = ({ unsure }: Pick<BoardCard, 'unsure'>, worker: string | undefined): string =>
  unsure?.trim() ? `Done · ${worker ?? 'The hire'} wasn't sure about ${unsure}` : 'Done'

/** Whether the owner ended a job without taking its work. */
export const wasCancelled = ({ doneNote = '' }: Pick<BoardCard, 'doneNote'>): boolean =>
  doneNote === 'Unfinished' || doneNote.startsWith('Closed')

/**
 * Who did a finished job, in words, where that was a person, whatever an agent had begun or finished of it before. A run that
 * has landed, or that they never took over, is its agent's work all the same.
 */
export const doneByPerson = (card: Partial<BoardCard>): string | undefined => {
  const { column, assignee, takenOver, taskId, landedAs, doneNote = '' } = card
  if (column !== 'done' || wasCancelled(card) || wasReplaced(card)) return undefined
  const isAgents = taskId !== undefined && (landedAs !== undefined || !takenOver)
  if (isPerson(assignee) && !isAgents) return `${assignee === 'me' ? 'You' : personName(assignee)} did it`
  // Who takes a job back from its agent and calls it done needn't put themselves on it.
  return WITHOUT.test(doneNote) ? doneNote : undefined
}
