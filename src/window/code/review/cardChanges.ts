/** Where the changes of a card can be read: on its branch, or in the commit as which it has landed. */
import type { BoardCard } from '../../../shared/board/board'
import { cardsById } from '../../../shared/board/cardIndex'
import type { ChangelogEntry } from '../../../shared/board/changelog'
import type { WorktreeRecord } from '../../../shared/chat/work'
import { baseName } from '../../../shared/landing/onGitHub'
import type { OfficeState } from '../../app/state/officeState'
import { visibleText } from '../../markdown/visibleText'
import type { ReviewSource } from './useReviewFiles'

type Reviewed = Pick<BoardCard, 'id' | 'parentId' | 'title' | 'landedAs'>

/** A card with a parent mostly works in its parent's checkout. */
export const checkoutOf = (
  { id, parentId = '' }: Pick<BoardCard, 'id' | 'parentId'>,
  worktrees: Readonly<Record<string, WorktreeRecord>>,
): WorktreeRecord | undefined => worktrees[id] ?? worktrees[parentId]

/** Nothing for work in the project's own folder. */
export const changesOf = (
  card: Reviewed,
  worktrees: Readonly<Record<string, WorktreeRecord>>,
): ReviewSource | undefined => {
  const { id, title, landedAs } = card
  const checkout = checkoutOf(card, worktrees)
  if (!checkout) return landedAs ? changesIn(landedAs, title, id) : undefined
  const { branch } = checkout
  return {
    kind: 'branch',
    base: baseName(checkout),
    head: branch,
    title: visibleText(title),
    cardId: id,
    lands: true,
  }
}

/** Where a review that is open finds its files now: a card may land while the person reads. */
export const whereNow = (
  source: ReviewSource,
  office: Pick<OfficeState, 'board' | 'worktrees'> | undefined,
): ReviewSource => {
  const card = office && source.kind === 'branch' && source.lands && reviewedCard(source, office)
  return (card && changesOf(card, office.worktrees)) || source
}

/** The commit as which the work of one run has landed. A card may have run again since. */
export const commitOfRun = (
  { cardId, taskId }: Pick<ChangelogEntry, 'cardId' | 'taskId'>,
  { board, turns }: Pick<OfficeState, 'board' | 'turns'>,
): string | undefined => {
  if (!taskId) return undefined
  const card = cardsById(board).get(cardId)
  const commit = turns.findLast(turn => turn.taskId === taskId && turn.landed)?.landed?.commit
  return commit ?? (card?.taskId === taskId ? card.landedAs : undefined)
}

/** A finished card's branch goes when it has landed. */
export const isBranchGone = (
  { cardId }: Pick<ChangelogEntry, 'cardId'>,
  { board, worktrees }: Pick<OfficeState, 'board' | 'worktrees'>,
): boolean => {
  const card = cardsById(board).get(cardId)
  return card?.column === 'done' && !checkoutOf(card, worktrees)
}

export const changesIn = (commit: string, title: string, cardId?: string): ReviewSource => ({
  kind: 'branch',
  base: `${commit}^`,
  head: commit,
  title: visibleText(title),
  ...(cardId && { cardId }),
})

/** The card whose work a review shows. */
export const reviewedCard = (
  source: ReviewSource,
  { board, worktrees }: Pick<OfficeState, 'board' | 'worktrees'>,
): BoardCard | undefined => {
  if (source.kind !== 'branch') return undefined
  const { cardId, head } = source
  if (cardId) return cardsById(board).get(cardId)
  return head ? board.find(({ id }) => worktrees[id]?.branch === head) : undefined
}
