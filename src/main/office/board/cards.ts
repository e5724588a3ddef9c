import type { BoardCard } from '../../../shared/board/board'
import { Records } from '../state/records'

export type CardChanges = {
  /** Each card that was put since, with its version from before; a new card has none. */
  readonly cards: readonly { readonly card: BoardCard; readonly before?: BoardCard | undefined }[]
  /** Cards came, went or changed places. Those of a new board have just come. */
  readonly rearranged: boolean
}

/**
 * The board's cards, in the order they were added; a card's place in its column is its `order`. They are found
 * by their task too, and it is known which of them wait or changed, so that no step has to look through the whole board.
 */
export class Cards extends Records<BoardCard> {
  /** The ids of the cards that point at each task; nearly always one. */
  private readonly byTask = new Map<string, Set<string>>()
  private readonly waitingIds = new Set<string>()
  /** The cards that changed since the last `settle`, as they were then; a new one has no such version. */
  private readonly before = new Map<string, BoardCard | undefined>()
  private rearranged: boolean

  constructor(cards: Iterable<BoardCard> = []) {
    super(cards)
    for (const card of this) this.link(card)
    this.rearranged = this.size > 0
  }

  /** The card that points at a task; of several, the first. */
  forTask(taskId: string | undefined): BoardCard | undefined {
    const ids = taskId === undefined ? undefined : this.byTask.get(taskId)
    if (!ids) return undefined
    if (ids.size > 1) return this.list.find(card => ids.has(card.id))
    const [id] = ids
    return this.get(id)
  }

  /** The cards that wait for others. */
  get waiting(): readonly BoardCard[] {
    return [...this.waitingIds].flatMap(id => this.get(id) ?? [])
  }

  override put(card: BoardCard): void {
    const before = this.get(card.id)
    if (before === card) return
    if (before) this.unlink(before)
    else this.rearranged = true
    this.keepVersion(card.id, before)
    super.put(card)
    this.link(card)
  }

  override delete(id: string): boolean {
    const card = this.get(id)
    if (!card) return false
    this.unlink(card)
    this.rearranged = true
    this.keepVersion(id, card)
    return super.delete(id)
  }

  /** What changed since the last `settle`. */
  changes(): CardChanges {
    return {
      cards: [...this.before].flatMap(([id, before]) => {
        const card = this.get(id)
        return card ? { card, before } : []
      }),
      rearranged: this.rearranged,
    }
  }

  /** From here on, changes count anew. */
  settle(): void {
    this.before.clear()
    this.rearranged = false
  }

  private keepVersion(id: string, card: BoardCard | undefined): void {
    if (!this.before.has(id)) this.before.set(id, card)
  }

  private link({ id, taskId, waiting }: BoardCard): void {
    if (waiting) this.waitingIds.add(id)
    if (taskId === undefined) return
    const ids = this.byTask.get(taskId)
    if (ids) ids.add(id)
    else this.byTask.set(taskId, new Set([id]))
  }

  private unlink({ id, taskId }: BoardCard): void {
    this.waitingIds.delete(id)
    if (taskId === undefined) return
    const ids = this.byTask.get(taskId)
    ids?.delete(id)
    if (!ids?.size) this.byTask.delete(taskId)
  }
}
