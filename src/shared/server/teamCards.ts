/** Cards between the computers of a team: what of them travels, and how a teammate's version is taken over. */
import { sameValue } from '../basics/sameValue'
import { justAfter } from '../basics/timestamp'
import { type BoardCard, inColumn, isFinishedColumn } from '../board/board'
import { sectionsFollowDescription } from '../board/briefs'
import { withDraftAfter } from '../board/fleshOut'
import { isPerson } from '../board/people'
import { mergeTexts, withHeard } from '../documents/mergeTexts'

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
  'plannedBy',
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
  'report',
  'blockedBy',
  'parentId',
  'bundledWith',
  'stoppedRun',
  'branch',
  'prUrl',
  'issueUrl',
] as const satisfies readonly (keyof BoardCard)[]

/** How the work on a card stands. */
const OF_THE_WORK = [
  'taskId',
  'review',
  'reviewCycles',
  'reviewPasses',
  'reviewFails',
  'report',
  'bundledWith',
  'stoppedRun',
  'branch',
  'prUrl',
] as const satisfies readonly (keyof BoardCard)[]

/** What the computer says of a card that its agent works on there. */
const OF_THE_RUN = [...OF_THE_WORK, 'assignee', 'actual', 'blocked'] as const

/** A teammate's version of a card, with what they have yet to hear of the work that is done on it here. */
export const withRunOf = (local: BoardCard, remote: BoardCard): BoardCard => ({
  ...inColumn(remote, local.column),
  ...Object.fromEntries(OF_THE_RUN.map(field => [field, local[field]])),
})

type Travelling = (typeof COLUMNS)[number] | (typeof CARD_EXTRAS)[number]

/** What one deed changes together. Everything else that travels is a part of its own. */
const PARTS_OF_SEVERAL: readonly (readonly Travelling[])[] = [['column', ...OF_THE_WORK]]

/** What two people write at once is joined, as in a note. */
const TEXTS = ['description', 'doneWhen'] as const satisfies readonly Travelling[]

const STAMPS: readonly Travelling[] = ['id', 'createdBy', 'plannedBy', 'createdAt', 'updatedAt']

const PARTS: readonly (readonly Travelling[])[] = [
  ...PARTS_OF_SEVERAL,
  ...[...COLUMNS, ...CARD_EXTRAS]
    .filter(field => !STAMPS.includes(field) && !PARTS_OF_SEVERAL.flat().includes(field))
    .map(field => [field]),
]

const differs = (card: BoardCard, before: BoardCard, fields: readonly Travelling[]): boolean =>
  fields.some(field => !sameValue(card[field], before[field]))

/** Whether somebody changed a card, and not just moved others around it. */
export const isEdited = (card: BoardCard, before: BoardCard): boolean =>
  PARTS.some(fields => fields[0] !== 'order' && differs(card, before, fields))

/**
 * Whether one card had its run stopped, and nothing else begun, that the other one has as finished. Whoever knew
 * `before` that it was finished didn't stop it, but undid it.
 */
const isStoppedTooLate = (before: BoardCard, stopped: BoardCard, other: BoardCard): boolean =>
  other.taskId !== undefined &&
  stopped.stoppedRun === other.taskId &&
  stopped.taskId === other.taskId &&
  isFinishedColumn(other.column) &&
  !isFinishedColumn(before.column)

/** Whether a person has asked for a change of a card's work since `before`. */
const isSentBack = (before: BoardCard, { review }: BoardCard): boolean =>
  review?.verdict === 'fail' && review.at !== before.review?.at && isPerson(review.by)

/** Whether somebody asks for a change of work that the other version's writer approves. It can be made afterwards, too. */
const isAskedLate = (before: BoardCard, asked: BoardCard, { column, review }: BoardCard): boolean => {
  const isPassed = review?.verdict === 'pass' && review.at !== before.review?.at && isPerson(review.by)
  return before.column === 'review' && isSentBack(before, asked) && (column === 'done' || isPassed)
}

/** Whether a card's work is done in one version, while the other one's writer, who hadn't heard of that, does it too or put it off. */
const isDoneElsewhere = (before: BoardCard, done: BoardCard, other: BoardCard): boolean => {
  const { column, taskId, branch } = done
  if (column !== 'done' || other.column === 'done' || !taskId || isSentBack(before, other)) return false
  // Both began a run.
  if (new Set([before.taskId, taskId, other.taskId]).size === 3) return other.taskId !== undefined
  // What still has its branch is yet to land, and what was undone isn't there any more.
  const isUndone = other.taskId === taskId && other.stoppedRun === taskId
  return before.column === 'review' && taskId === before.taskId && !branch && !isUndone
}

/**
 * A teammate's version of a card with what was changed here since `before`, when both had the same. Of what both
 * changed, the newer version's counts, but texts are joined, nobody stops what is finished, and work that is done counts,
 * whatever somebody did with the card who hadn't heard of it. It is their version itself when nothing is left of the changes
 * here.
 */
export const withOwnChanges = (before: BoardCard, mine: BoardCard, theirs: BoardCard): BoardCard => {
  const isNewer = mine.updatedAt > theirs.updatedAt
  const comesFirst = (card: BoardCard, other: BoardCard): boolean =>
    isAskedLate(before, card, other) || isDoneElsewhere(before, card, other)
  const isMyWork =
    comesFirst(mine, theirs) ||
    (isNewer && !isStoppedTooLate(before, mine, theirs) && !comesFirst(theirs, mine))
  const counts = (fields: readonly Travelling[]): boolean =>
    !differs(theirs, before, fields) || (fields.includes('column') ? isMyWork : isNewer)
  const kept = PARTS.filter(fields => differs(mine, before, fields) && counts(fields)).flat()
  const both: BoardCard = {
    ...theirs,
    ...Object.fromEntries(kept.map(field => [field, mine[field]])),
    ...joinedTexts(before, mine, theirs),
  }
  // A place counts in the column that it was given in.
  const card = both.column === mine.column ? both : { ...both, order: theirs.order }
  if (!PARTS.some(fields => differs(card, theirs, fields))) return theirs
  return { ...card, updatedAt: Math.max(mine.updatedAt, justAfter(theirs.updatedAt, card)) }
}

/**
 * What a teammate's version and ours were made from, when `sent` went up from here and they may have got it though no answer
 * said so. What of it is in theirs is no change of either side.
 */
export const baseWithSent = (before: BoardCard, sent: BoardCard, theirs: BoardCard): BoardCard => {
  const heard = TEXTS.flatMap(field => {
    const old = before[field] ?? ''
    const text = withHeard(old, sent[field] ?? '', theirs[field] ?? '')
    return text === old ? [] : [[field, text]]
  })
  const same = PARTS.flat().filter(field => !isTextField(field) && sameValue(sent[field], theirs[field]))
  return {
    ...before,
    ...Object.fromEntries(same.map(field => [field, theirs[field]])),
    ...Object.fromEntries(heard),
  }
}

const isTextField = (field: Travelling): boolean => TEXTS.some(text => text === field)

/** The texts that both changed. Both computers may join them, and have to come to the same. */
const joinedTexts = (before: BoardCard, mine: BoardCard, theirs: BoardCard): Partial<BoardCard> =>
  Object.fromEntries(
    TEXTS.flatMap(field => {
      const old = before[field] ?? ''
      const [one = '', other = ''] = [mine[field] ?? '', theirs[field] ?? ''].toSorted()
      return one === other || one === old || other === old ? [] : [[field, mergeTexts(old, one, other)]]
    }),
  )

/**
 * A card as a teammate's computer has it, with all that never left this one: its work notes, its question to the
 * person, what it waits for. The brief's fields don't travel, so they follow a description that changed.
 */
export const cardFromTeam = (local: BoardCard | undefined, remote: BoardCard): BoardCard => {
  if (!local) return sectionsFollowDescription(remote)
  const travelled = Object.fromEntries([...COLUMNS, ...CARD_EXTRAS].map(field => [field, remote[field]]))
  const card: BoardCard = {
    ...inColumn(local, remote.column),
    ...(remote.assignee && { unassigned: undefined }),
    ...travelled,
  }
  const written =
    card.description === local.description
      ? card
      : sectionsFollowDescription({ ...card, problem: undefined, solution: undefined })
  return withDraftAfter(local, written)
}
