/**
 * The cards as the server and this computer both had them last, also while the app was closed. What was changed on
 * either side since, and what was deleted there, is told from that.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Timestamp } from '../../shared/basics/timestamp'
import { type BoardCard, isFinishedColumn } from '../../shared/board/board'
import { dataDir } from '../files/dataDir'
import { listContent } from '../files/recordJson'
import { flushSave, readJson, saveTextSoon } from '../files/store'
import { timeOf } from './syncRows'

const SAVE_AFTER_MS = 1000

/** By their files. A sync may follow another one whose last writes are still on their way. */
const known = new Map<string, Map<string, BoardCard>>()

export class AgreedCards {
  private readonly file: string
  private readonly cards: Map<string, BoardCard>

  constructor(remoteId: string) {
    this.file = fileOf(remoteId)
    const saved = () => readJson<readonly BoardCard[]>(this.file, [])
    this.cards = known.get(this.file) ?? new Map(saved().map(card => [card.id, card]))
    known.set(this.file, this.cards)
  }

  get(id: string): BoardCard | undefined {
    return this.cards.get(id)
  }

  /** When a card was changed last, as far as both know. */
  timeOf(id: string): Timestamp {
    const card = this.cards.get(id)
    return card ? timeOf(card) : -1
  }

  /** The card as it was before it was changed here, if it was since. Git may also have set it back to an older state. */
  before(mine: BoardCard): BoardCard | undefined {
    const agreed = this.cards.get(mine.id)
    return agreed && agreed.updatedAt < mine.updatedAt ? agreed : undefined
  }

  /** The runs that finished some cards; nothing while it isn't known how the server has them. */
  finishedRuns(ids: readonly string[]): readonly string[] | undefined {
    const cards = ids.flatMap(id => this.cards.get(id) ?? [])
    if (cards.length < ids.length) return undefined
    return cards.flatMap(({ column, taskId }) => (isFinishedColumn(column) && taskId ? taskId : []))
  }

  set(cards: readonly BoardCard[]): void {
    const news = cards.filter(card => this.cards.get(card.id) !== card)
    for (const card of news) this.cards.set(card.id, card)
    if (news.length) this.save()
  }

  /** The server has it no longer. */
  forget(id: string): void {
    if (this.cards.delete(id)) this.save()
  }

  /**
   * Whether the server has an older version of a card than it had before, as once a backup of it was restored. What
   * both had last tells nothing then. The cards in `touched` have changed since the times were read.
   */
  isSetBack(times: ReadonlyMap<string, Timestamp>, touched: ReadonlySet<string>): boolean {
    return [...this.cards.values()].some(
      card => !touched.has(card.id) && (times.get(card.id) ?? Infinity) < timeOf(card),
    )
  }

  clear(): void {
    this.cards.clear()
    this.save()
  }

  private save(): void {
    // Once a copy is nobody's here any more, what still comes in for it is kept nowhere.
    if (known.get(this.file) !== this.cards) return
    saveTextSoon(this.file, () => listContent(this.cards.values()), SAVE_AFTER_MS)
  }
}

/** Takes what was kept of a copy off this computer. */
export const forgetAgreedCards = (remoteId: string): void => {
  const file = fileOf(remoteId)
  known.delete(file)
  flushSave(file)
  rmSync(file, { force: true })
}

const fileOf = (remoteId: string): string => join(dataDir(), 'team-cards', `${remoteId}.json`)
