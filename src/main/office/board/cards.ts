import { type BoardCard, type BoardColumn, byPlace } from '../../../shared/board/board'
import { Records } from '../state/records'

type CardChanges = {
  /** Each card that was put since, with its version from before; a new card has none. */
  readonly cards: readonly { readonly card: BoardCard; readonly before?: BoardCard | undefined }[]
  /** Cards came or went. */
  readonly rearranged: boolean
}

/**
 * The board's cards, in the order they were added; a card's place in its column is its `order`. They are found
 * by their task, column, sprint and parent too, and it is known which of them wait or changed, so that no step has to look
 * through the whole board.
 */
export class Cards extends Records<BoardCard> {
  /** The ids of the cards that point at each task; nearly always one. */
  private readonly byTask = new Groups()
  private readonly byColumn = new Groups()
  private readonly bySprint = new Groups()
  private readonly byParent = new Groups()
  /** Each column's ids in their order, until a card comes, goes or moves there. */
  private readonly ordered = new Map<BoardColumn, readonly string[]>()
  private readonly waitingIds = new Set<string>()
  private readonly headIds = new Set<string>()
  private readonly goneIds = new Set<string>()
  /** The cards that changed since the last `settle`, as they were then; a new one has no such version. */
  private readonly before = new Map<string, BoardCard | undefined>()
  private rearranged = false

  constructor(cards: Iterable<BoardCard> = []) {
    super(cards)
    for (const card of this) this.index(card.id, undefined, card)
  }

  /** The card that points at a task; of several, the first. */
  forTask(taskId: string | undefined): BoardCard | undefined {
    const ids = this.byTask.of(taskId)
    if (ids.size > 1) return this.list.find(card => ids.has(card.id))
    const [id] = ids
    return this.get(id)
  }

  /** The cards that wait for others. */
  get waiting(): readonly BoardCard[] {
    return this.withIds(this.waitingIds)
  }

  /** The cards that others are to run with. */
  get bundleHeads(): readonly BoardCard[] {
    return this.withIds(this.headIds)
  }

  /** The ids in a column from top to bottom: the same list until those change. */
  idsIn(column: BoardColumn): readonly string[] {
    const ids =
      this.ordered.get(column) ??
      this.withIds(this.byColumn.of(column))
        .toSorted(byPlace)
        .map(({ id }) => id)
    this.ordered.set(column, ids)
    return ids
  }

  inColumn(column: BoardColumn): readonly BoardCard[] {
    return this.withIds(this.idsIn(column))
  }

  inSprint(sprintId: string): readonly BoardCard[] {
    return this.withIds(this.bySprint.of(sprintId))
  }

  childrenOf(parentId: string): readonly BoardCard[] {
    return this.withIds(this.byParent.of(parentId))
  }

  /** Those of some cards that are on the board. */
  withIds(ids: Iterable<string>): readonly BoardCard[] {
    return Array.from(ids, id => this.get(id)).filter(card => card !== undefined)
  }

  /** Whether a card has left the board since its project opened, and isn't back. */
  isGone(id: string | undefined): boolean {
    return id !== undefined && this.goneIds.has(id)
  }

  override put(card: BoardCard): void {
    const before = this.get(card.id)
    if (before === card) return
    if (!before) this.rearranged = true
    this.goneIds.delete(card.id)
    this.keepVersion(card.id, before)
    super.put(card)
    this.index(card.id, before, card)
  }

  override delete(id: string): boolean {
    const card = this.get(id)
    if (!card) return false
    this.index(id, card, undefined)
    this.goneIds.add(id)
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

  /** Keeps all ways to find a card true as it comes, changes or goes. */
  private index(id: string, before: BoardCard | undefined, card: BoardCard | undefined): void {
    this.byTask.move(id, before?.taskId, card?.taskId)
    this.byColumn.move(id, before?.column, card?.column)
    this.bySprint.move(id, before?.sprintId, card?.sprintId)
    this.byParent.move(id, before?.parentId, card?.parentId)
    this.waitingIds[card?.waiting ? 'add' : 'delete'](id)
    this.headIds[card?.runsWith?.length ? 'add' : 'delete'](id)
    if (before?.column === card?.column && before?.order === card?.order) return
    for (const version of [before, card]) if (version) this.ordered.delete(version.column)
  }
}

/** Ids by something that their cards share. */
class Groups {
  private readonly groups = new Map<string, Set<string>>()

  of(key: string | undefined): ReadonlySet<string> {
    return (key !== undefined && this.groups.get(key)) || NONE
  }

  move(id: string, from: string | undefined, to: string | undefined): void {
    if (from === to) return
    if (from !== undefined) {
      const oldGroup = this.groups.get(from)
      oldGroup?.delete(id)
      if (!oldGroup?.size) this.groups.delete(from)
    }
    if (to !== undefined) this.groups.set(to, (this.groups.get(to) ?? new Set<string>()).add(id))
  }
}

const NONE: ReadonlySet<string> = new Set()
