/** Cards between the computers of a team: what of them travels, and how a teammate's version is taken over. */
import { type BoardCard, inColumn } from '../board/board'
import { sectionsFollowDescription } from '../board/briefs'

const COLUMNS = [
  'id',
  'title',
  'description',
  'column',
  'order',
  'assignee',
  'taskId',
  'noteIds',
  'createdBy',
  'createdAt',
  'updatedAt',
] as const satisfies readonly (keyof BoardCard)[]

/** What travels beside the fields that have a place of their own on the server. All else stays where it was set. */
export const CARD_EXTRAS = [
  'owner',
  'sprintId',
  'reviewer',
  'doneWhen',
  'estimate',
  'actual',
  'blocked',
  'reviewCycles',
  'reviewPasses',
  'reviewFails',
  'review',
  'blockedBy',
  'parentId',
  'bundledWith',
  'stoppedRun',
  'branch',
  'prUrl',
  'issueUrl',
] as const satisfies readonly (keyof BoardCard)[]

/** What the computer says of a card that its agent works on there. */
const OF_THE_RUN = [
  'taskId',
  'assignee',
  'actual',
  'review',
  'reviewCycles',
  'reviewPasses',
  'reviewFails',
  'bundledWith',
  'stoppedRun',
  'branch',
  'prUrl',
] as const satisfies readonly (keyof BoardCard)[]

/** A teammate's version of a card, with what they have yet to hear of the work that is done on it here. */
export const withRunOf = (local: BoardCard, remote: BoardCard): BoardCard => ({
  ...inColumn(remote, local.column),
  ...Object.fromEntries(OF_THE_RUN.map(field => [field, local[field]])),
})

/**
 * A card as a teammate's computer has it, with all that never left this one: its work notes, its question to the
 * person, what it waits for. The brief's fields don't travel, so they follow a description that changed.
 */
export const cardFromTeam = (local: BoardCard | undefined, remote: BoardCard): BoardCard => {
  if (!local) return sectionsFollowDescription(remote)
  const travelled = Object.fromEntries([...COLUMNS, ...CARD_EXTRAS].map(field => [field, remote[field]]))
  const card: BoardCard = { ...inColumn(local, remote.column), ...travelled }
  if (card.description === local.description) return card
  return sectionsFollowDescription({ ...card, problem: undefined, solution: undefined })
}
