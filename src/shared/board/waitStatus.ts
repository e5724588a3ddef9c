/** What a card waits on, as the board and the sidebar tell it. */
import { plural } from '../basics/words'
import { type Limits, triesAgain, waitsByItself } from '../standing/cardNeeds'
import type { Tasks } from '../tasks/taskStates'
import { findTask, isUnderWay, wasStopped } from '../tasks/taskStates'
import { agentsQuestion } from './agentsQuestion'
import type { BlockerReason, BoardCard, CardWait } from './board'
import { cardsById, cardsOf } from './cardIndex'

/** The card that others wait on and that won't finish by itself, with a few words why. */
export type BlockedBy = {
  readonly cardId: string
  readonly title: string
  readonly reason: string
  /** Its agent has a question, so that only the person's answer gets it on. */
  readonly asks?: boolean
}

type WaitStatus =
  | ({ readonly kind: 'blocked'; readonly on: BoardCard | undefined } & BlockedBy)
  /** On the first card that is still open, and on so many more. */
  | {
      readonly kind: 'waiting'
      readonly on: BoardCard | undefined
      readonly title: string
      readonly more: number
    }

/** How a wait stands now; nothing once all that it waits on is done. What isn't on the board counts as open. */
export const waitStatus = (
  wait: CardWait,
  board: readonly BoardCard[],
  tasks: Tasks,
  limits: Limits = {},
): WaitStatus | undefined => {
  const open = wait.on
    .map(id => ({ id, on: cardsById(board).named(id) }))
    .filter(({ on }) => on?.column !== 'done')
  const [first] = open
  if (!first) return undefined
  const label = wait.label.replace(/^(?:Waiting on|Blocked:)\s*/, '')
  for (const { id, on } of open) {
    const cardId = on?.id ?? id
    const isMarked = wait.blocked?.cardId === id || wait.blocked?.cardId === cardId
    const mark = isMarked ? wait.blocked.reason : undefined
    // It may have begun anew since.
    const isOver = mark === 'stopped' && on !== undefined && isUnderWay(findTask(tasks, on.taskId))
    const reason = (on && blockerStop(on, tasks, limits)) ?? (mark && !isOver ? ENGINE_SEES[mark] : undefined)
    if (reason) {
      const title = (on ?? findTask(tasks, id))?.title ?? label
      const asks = on?.needsInput && agentsQuestion(on.needsInput) !== undefined
      return { kind: 'blocked', on, cardId, title, reason, ...(asks && { asks }) }
    }
  }
  return { kind: 'waiting', on: first.on, title: first.on?.title ?? label, more: open.length - 1 }
}

/** The stops that a look at the other card doesn't show. The engine marks them on the wait. */
const ENGINE_SEES: Readonly<Partial<Record<BlockerReason, string>>> = {
  loop: "can't be done before it",
  'not running': "isn't running",
  declined: 'was declined',
  // The person ended the run that was to start it.
  stopped: 'was stopped',
}

/** Why a card won't finish by itself, as it is at this moment; nothing while it still can. */
const blockerStop = (card: BoardCard, tasks: Tasks, limits: Limits): string | undefined => {
  if (card.column === 'done' || (card.needsInput && waitsByItself(card.needsInput, limits))) return undefined
  if (card.needsInput) return 'needs you'
  const task = findTask(tasks, card.taskId)
  // Also one that is marked as blocked until the person has signed in, which the run asks for.
  if (limits.autopilot && triesAgain(card, task, limits.autopilot)) return undefined
  if (card.blocked) return /^skipped/i.test(card.blocked) ? 'was skipped' : 'is blocked'
  const { status, result = '' } = task ?? {}
  if (status === 'input') return 'needs you'
  if (status === 'declined') return 'was declined'
  if (!task || status !== 'failed') return undefined
  if (wasStopped(task)) return 'stopped'
  return /^interrupted/i.test(result) ? 'was interrupted' : 'failed'
}

/** A card's saved wait, or else the one that its draft would have: it is to start after other cards. */
export const waitOf = (card: BoardCard, board: readonly BoardCard[], tasks: Tasks): CardWait | undefined => {
  if (card.column === 'done') return undefined
  if (card.waiting) return card.waiting
  const task = findTask(tasks, card.taskId)
  if (task?.status !== 'proposed') return undefined
  const on = stillOpen(task.after, board).map(({ id }) => id)
  if (!on.length) return undefined
  return { on, reason: '', label: `Starts after ${plural(on.length)}`, kind: 'after', since: task.createdAt }
}

/** The cards that a card is blocked by and that aren't done. */
export const openBlockers = (
  { blockedBy }: Pick<BoardCard, 'blockedBy'>,
  board: readonly BoardCard[],
): readonly BoardCard[] => stillOpen(blockedBy, board)

/** Whether a card is marked as blocked, or is held up by others without a wait that would pick it up. */
export const isBlocked = (
  card: BoardCard,
  wait: CardWait | undefined,
  board: readonly BoardCard[],
): boolean => Boolean(card.blocked) || (!wait && openBlockers(card, board).length > 0)

/** How many cards wait on each card, by its id. */
export const countWaiters = (board: readonly BoardCard[], tasks: Tasks): ReadonlyMap<string, number> => {
  const waiters = new Map<string, number>()
  for (const card of board) {
    const wait = waitOf(card, board, tasks)
    if (!wait) continue
    for (const { id } of stillOpen(wait.on, board)) waiters.set(id, (waiters.get(id) ?? 0) + 1)
  }
  return waiters
}

const stillOpen = (ids: readonly string[] | undefined, board: readonly BoardCard[]): readonly BoardCard[] =>
  cardsOf(ids, board).filter(({ column }) => column !== 'done')
