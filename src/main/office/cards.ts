import type { BoardCard } from '../../shared/board'
import { Records } from './records'

/**
 * The board's cards, in the order they were added; a card's place in its column is its `order`. They are found
 * by their task too, and it is known which of them changed, so that no step has to look through the whole board.
 */
export class Cards extends Records<BoardCard> {
  /** The ids of the cards that point at each task; nearly always one. */
  private readonly byTask = new Map<string, Set<string>>()
  private readonly changed = new Set<string>()
  private membersChanged = false

  constructor(cards: Iterable<BoardCard> = []) {
    super()
    for (const card of cards) this.put(card)
  }

  /** The card that points at a task; of several, the first. */
  forTask(taskId: string | undefined): BoardCard | undefined {
    const ids = taskId === undefined ? undefined : this.byTask.get(taskId)
    if (!ids) return undefined
    if (ids.size > 1) return this.list.find(card => ids.has(card.id))
    const [id] = ids
    return this.get(id)
  }

  override put(card: BoardCard): void {
    const before = this.get(card.id)
    if (before === card) return
    if (before) this.unlink(before)
    else this.membersChanged = true
    super.put(card)
    this.changed.add(card.id)
    if (card.taskId === undefined) return
    const ids = this.byTask.get(card.taskId)
    if (ids) ids.add(card.id)
    else this.byTask.set(card.taskId, new Set([card.id]))
  }

  override delete(id: string): boolean {
    const card = this.get(id)
    if (!card) return false
    this.unlink(card)
    this.changed.delete(id)
    this.membersChanged = true
    return super.delete(id)
  }

  /** What changed since this was last asked: cards, and whether any came or went. At first all of them came. */
  takeChanges(): { readonly cards: readonly BoardCard[]; readonly membersChanged: boolean } {
    const changes = {
      cards: [...this.changed].flatMap(id => this.get(id) ?? []),
      membersChanged: this.membersChanged,
    }
    this.changed.clear()
    this.membersChanged = false
    return changes
  }

  private unlink({ id, taskId }: BoardCard): void {
    if (taskId === undefined) return
    const ids = this.byTask.get(taskId)
    ids?.delete(id)
    if (!ids?.size) this.byTask.delete(taskId)
  }
}
