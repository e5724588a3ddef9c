/** The board in four columns, and how a card stands there. */
import { type BoardCard, type BoardColumn, byPlace, type CardInput, wasReplaced } from '../../board/board'
import { wasCancelled } from '../../board/doneNotes'
import { isPerson } from '../../board/people'
import { withoutMarks } from '../../documents/withoutMarks'
import { isLanding, waitsToPush } from '../../landing/outcome'
import { wasSkipped } from '../../planning/run/skipped'
import {
  isAskedHere,
  type Limits,
  needOfCard,
  type Standings,
  waitsByItself,
  withoutOffice,
} from '../../standing/cardNeeds'
import type { Task } from '../../tasks/tasks'
import { spentWords } from '../../basics/dollars'
import { dollars } from '../plainWords'
import { splitBrief } from './jobTexts'

export const SIMPLE_COLUMNS = [
  { id: 'ideas', title: 'Ideas', hint: 'Not planned yet', columns: ['backlog'] },
  { id: 'planned', title: 'Planned', hint: 'Up next', columns: ['todo'] },
  { id: 'working', title: 'Working', hint: 'The team is on it', columns: ['doing', 'review'] },
  { id: 'done', title: 'Done', hint: 'Finished', columns: ['done'] },
] as const

type SimpleColumn = (typeof SIMPLE_COLUMNS)[number]['id']

const simpleColumn = (column: BoardColumn): SimpleColumn =>
  SIMPLE_COLUMNS.find(({ columns }) => columns.some(gathered => gathered === column))?.id ?? 'working'

/** The cards of each column, in their order. One that was merged or split lives on in others, and stands in none. */
export const simpleLanes = (
  board: readonly BoardCard[],
): Readonly<Record<SimpleColumn, readonly BoardCard[]>> => {
  const lanes: Record<SimpleColumn, BoardCard[]> = { ideas: [], planned: [], working: [], done: [] }
  for (const card of board) {
    if (!wasReplaced(card)) lanes[simpleColumn(card.column)].push(card)
  }
  return {
    ideas: lanes.ideas.toSorted(byPlace),
    planned: lanes.planned.toSorted(byPlace),
    working: lanes.working.toSorted(
      (a, b) => Number(standsFirst(b)) - Number(standsFirst(a)) || byPlace(a, b),
    ),
    done: lanes.done.toSorted((a, b) => (b.updatedAt || 0) - (a.updatedAt || 0)),
  }
}

const standsFirst = ({ column, needsInput }: BoardCard): boolean => column === 'review' || Boolean(needsInput)

/** What a card has cost, or else what it is thought to. */
export const simpleCost = (
  { actual, estimate }: BoardCard,
  task?: Pick<Task, 'costUsd' | 'unpriced'>,
): string => {
  const usd = actual?.usd ?? task?.costUsd
  if (actual?.unpriced ?? task?.unpriced) return spentWords(usd ?? 0, true, dollars)
  if (usd) return dollars(usd)
  return estimate?.usd ? `about ${dollars(estimate.usd)}` : 'No cost yet'
}

type BriefRow = { readonly label: string; readonly text: string }

/** The parts of a card's brief that say something, in plain words. One without parts stands as the solution, as it was first written. */
export const briefRows = ({
  problem = '',
  solution,
  description,
  doneWhen = '',
  files = [],
}: BoardCard): readonly BriefRow[] =>
  [
    { label: 'Problem', text: withoutMarks(problem) },
    { label: 'Solution', text: withoutMarks(solution ?? (problem ? '' : splitBrief(description).brief)) },
    { label: 'Done when', text: withoutMarks(doneWhen) },
    { label: 'Touches', text: files.join(', ') },
  ].filter(({ text }) => text.trim())

export const simpleStatus = (
  card: BoardCard,
  task?: Task,
  office: Standings = withoutOffice(task),
): string => {
  const { column, needsInput, blocked, landError, review, waiting } = card
  if (column === 'done') return wasCancelled(card) ? 'Cancelled' : 'Finished'
  const byItself = needsInput && goesOnByItself(needsInput, office)
  if (byItself) return byItself
  if (isAskedHere(card, office)) return 'Waiting on you'
  if (wasSkipped(card)) return 'Skipped'
  const need = needOfCard(card, office)
  // Also of one that is being checked.
  if (need?.kind === 'chat') return 'Waiting on you'
  if ((blocked || landError) && need) return 'Stuck, waiting on you'
  if (blocked) return 'Stuck'
  if (column === 'review' && review?.verdict === 'running') return 'Being checked'
  const { worktrees = {} } = office
  if (isLanding(card, worktrees)) return waitsToPush([card], worktrees) ? 'Waiting on you' : BEING_ADDED
  if (column === 'review') return need ? 'Ready for you to approve' : reviewedBy(card)
  if (need) return task?.status === 'failed' ? 'Stopped, waiting on you' : 'Waiting on you'
  if (waiting) return WAITS_FOR_OTHERS
  if (column === 'doing') {
    if (task?.status === 'running') return 'Being worked on now'
    return task?.status === 'queued' ? (task.waitsFor ?? 'Next in line') : 'In progress'
  }
  if (column === 'todo') {
    if (task?.status === 'failed') return 'Stopped'
    return task?.status === 'proposed' ? 'In the plan, waiting for your go' : 'Planned'
  }
  return 'An idea'
}

/**
 * How finished work in Review stands that doesn't wait for the owner. What somebody said of it counts until the computer
 * that did it has heard of that.
 */
export const reviewedBy = ({ review }: Pick<BoardCard, 'review'>): string => {
  if (!review || !isPerson(review.by)) return 'Waiting for approval'
  return review.verdict === 'pass' ? 'Approved' : 'Sent back'
}

/** Of finished work on its way onto the work branch. */
export const BEING_ADDED = 'Being added to your project'

export const WAITS_FOR_OTHERS = 'Waiting for other work to finish'

/** What is said of a park that doesn't wait on the owner; nothing for one that does. */
export const goesOnByItself = (park: CardInput, office: Limits): string | undefined => {
  const wait = waitsByItself(park, office)
  if (wait === 'manager') return 'Asking the manager'
  return wait && 'Paused for a while, picks up by itself'
}
