/** The few ways in which cards change: they are made, edited, moved and deleted, and their task says where they are. */
import { newId } from '../../../shared/basics/newId'
import type { BoardCard, BoardColumn, CardPatch } from '../../../shared/board/board'
import { BOARD_COLUMNS, inColumn } from '../../../shared/board/board'
import { awaitingPerson, isPerson } from '../../../shared/board/people'
import type { TodoTarget } from '../../../shared/channels/board'
import { isLanding, waitsOnGitHub } from '../../../shared/landing/outcome'
import { sprintForTodo } from '../../../shared/planning/sprints'
import type { Task } from '../../../shared/tasks/tasks'
import type { Office } from '../office'
import { newCard, patchedCard } from './cardPatch'

/** How many deleted cards, and notes, are remembered: for a team that can't hear of it just then, and for older branches. */
const DELETIONS_KEPT = 200

export const cardMethods = {
  /**
   * Changes the card that the patch names, or makes one when there is none. A field given without a value is removed.
   * Gives the card as it is on the board.
   */
  saveCard(this: Office, patch: CardPatch, by = 'me'): BoardCard {
    const before = this.board.get(patch.id)
    const card = before
      ? patchedCard(before, patch)
      : newCard(patch, {
          id: patch.id ?? newId(),
          createdBy: by,
          plannedBy: isPerson(by) ? undefined : this.sync?.userId,
          order: this.nextOrder(patch.column),
        })
    this.board.put(card)
    if (before) {
      this.settleCleared(before, card)
      if ('blocked' in patch && !patch.blocked) this.badRuns.delete(card.id)
      // Those that wait for it may have to wait for the person now, or not any more.
      if (card.blocked !== before.blocked) this.queueWaitCheck()
      this.reviseBrief(before, card)
      if (card.assignee !== before.assignee) {
        this.replanAssignee(card)
        this.soon(() => this.followAssignee(card.taskId, true))
        this.soon(() => this.leaveBundle(card.id, before.bundledWith))
        if (isPerson(by)) this.soon(() => this.followPick(card.id))
        if (isPerson(before.assignee)) this.soon(() => this.followGivenBack(card.id))
      }
    }
    this.saveBoard()
    const saved = this.board.get(card.id) ?? card
    this.push({ card: saved })
    return saved
  },

  /** Moves a card before another one of a column, or to its end. */
  moveCard(this: Office, cardId: string, column: BoardColumn, beforeId?: string): void {
    this.beforeMove(cardId, column)
    const card = this.board.get(cardId)
    if (!card) return
    const others = this.board.inColumn(column).filter(({ id }) => id !== cardId)
    const at = others.findIndex(({ id }) => id === beforeId)
    const moved = { ...this.withReport(inColumn(card, column)), updatedAt: Date.now() }
    const changed = withRoom(others, at < 0 ? others.length : at, moved)
    for (const each of changed) this.board.put(each)
    this.settleCleared(card, moved)
    this.saveBoard()
    this.replanMove(card, moved)
    this.push({ cards: changed.flatMap(({ id }) => this.board.get(id) ?? []) })
    if (column === 'done') {
      this.freeWaiting()
      this.pumpSoon()
      this.soon(() => this.refreshCodemap())
    }
    this.refreshOutcome(card)
  },

  /** Removes a card. Its notes stay, and the work on it stops. */
  deleteCard(this: Office, cardId: string): void {
    const card = this.board.get(cardId)
    if (!card) return
    this.board.delete(cardId)
    this.saveBoard()
    this.keepDeletion('deletedCards', cardId)
    this.push({ deleteCard: cardId })
    this.stopDeleted(card)
    this.soon(() => this.leaveOffer(card))
    this.freeWaiting()
    this.pumpSoon()
    for (const { id, cardIds } of this.notes) {
      if (cardIds.includes(cardId)) this.saveNote({ id, cardIds: cardIds.filter(other => other !== cardId) })
    }
  },

  keepDeletion(this: Office, kind: 'deletedCards' | 'deletedNotes', id: string): void {
    this.state[kind] = [...this.state[kind], id].slice(-DELETIONS_KEPT)
    this.persist()
  },

  /** Saves the card of a quick to-do where the person wants it. */
  addTodo(this: Office, card: CardPatch, target: TodoTarget): BoardCard {
    const saved = this.saveCard({ ...card, sprintId: sprintForTodo(target, this.sprints) })
    this.pumpSprints()
    return saved
  },

  /** Keeps a finished task's line on where its card is now. */
  refreshOutcome(this: Office, { id }: Pick<BoardCard, 'id'>): void {
    const card = this.board.get(id)
    const task = this.state.tasks.get(card?.taskId)
    if (!card || task?.status !== 'done') return
    const outcome = this.outcomeOf(card)
    if (task.outcome?.column === outcome.column && task.outcome.note === outcome.note) return
    const changed = { ...task, outcome }
    this.state.tasks.put(changed)
    this.emit({ type: 'task', task: changed })
    this.persist()
  },

  outcomeOf(this: Office, card: BoardCard): NonNullable<Task['outcome']> {
    const { column, review, doneNote } = card
    switch (column) {
      case 'done':
        return { column, note: doneNote?.startsWith('Done') ? doneNote : 'Done' }
      case 'review': {
        if (isLanding(card, this.state.worktrees)) {
          const waitsFor = waitsOnGitHub(card, this.state.worktrees)
          return { column, note: waitsFor ?? `Merging into ${this.baseOf(card)}` }
        }
        if (review?.verdict !== 'running') {
          return { column, note: `In Review for ${awaitingPerson(card, this.settings) ?? 'you'}` }
        }
        return { column, note: `Under review by ${this.nameOf(review.by)}` }
      }
      case 'todo':
      case 'backlog': {
        const title = BOARD_COLUMNS.find(({ id }) => id === column)?.title ?? column
        return { column, note: `Back in ${title}${review?.verdict === 'fail' ? ' · failed review' : ''}` }
      }
      default:
        return { column, note: 'In Doing' }
    }
  },

  /** The place after the last card of a column. */
  nextOrder(this: Office, column: BoardColumn = 'todo'): number {
    return Math.max(0, (this.board.get(this.board.idsIn(column).at(-1))?.order ?? -1) + 1)
  },

  /** Settles what a finished card still asked of the person once that is gone from the card. */
  settleCleared(this: Office, before: BoardCard, card: BoardCard): void {
    const asked = before.needsInput ?? before.landError
    if (!asked || card.needsInput || card.landError) return
    const task = this.state.tasks.get(card.taskId)
    if (task?.status === 'done') this.resolveNeeds(task.id, 'No longer needed')
  },
}

/**
 * A card at its place among the others of its column, and those of them that give way to it: on the shorter side, up to
 * the first free number. So nearly all of a long column stays as it is, here, in the window and on the team server.
 */
const withRoom = (others: readonly BoardCard[], at: number, moved: BoardCard): readonly BoardCard[] => {
  const [above, below] = [others.slice(0, at).toReversed(), others.slice(at)]
  const [step, side, neighbour] =
    above.length < below.length ? ([-1, above, below[0]] as const) : ([1, below, above[0]] as const)
  let order = (neighbour?.order ?? -1) + step
  const changed = [{ ...moved, order }]
  for (const each of side) {
    if ((each.order - order) * step > 0) break
    order += step
    changed.push({ ...each, order })
  }
  return changed
}
