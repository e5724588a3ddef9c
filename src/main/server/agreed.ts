/**
 * The cards and sprints as the server and this computer both had them last, also while the app was closed. What was
 * changed on either side since, and what was deleted there, is told from that.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Timestamp } from '../../shared/basics/timestamp'
import { type BoardCard, isFinishedColumn } from '../../shared/board/board'
import { baseWithSent } from '../../shared/server/teamCards'
import { dataDir } from '../files/dataDir'
import { listContent } from '../files/recordJson'
import { flushSave, readJson, saveTextSoon } from '../files/store'
import { type Synced, timeOf } from './syncRows'
import { Unanswered } from './unanswered'

const SAVE_AFTER_MS = 1000

/** By their files. A sync may follow another one whose last writes are still on their way. */
const known = new Map<string, Entries<Synced>>()

const FOLDERS = { cards: 'team-cards', sprints: 'team-sprints' } as const

export class Agreed<Entry extends Synced> {
  private readonly entries: Entries<Entry>
  /** What they were made from that are to be new on the server, until an answer says that it took them. */
  private readonly offered: Entries<Entry>

  constructor(kind: keyof typeof FOLDERS, remoteId: string) {
    const [agreed, offered] = filesOf(kind, remoteId)
    this.entries = entriesIn(agreed)
    this.offered = entriesIn(offered)
  }

  get(id: string): Entry | undefined {
    return this.entries.get(id)
  }

  /** When it was changed last, as far as both know. */
  timeOf(id: string): Timestamp {
    const entry = this.entries.get(id)
    return entry ? timeOf(entry) : -1
  }

  /** These are about to go up. The answer may get lost, and others may change them by then. */
  offer(entries: readonly Entry[]): void {
    this.offered.put(entries.filter(({ id }) => !this.base(id)))
  }

  /** What all versions of it were made from, here and on the server. */
  base(id: string): Entry | undefined {
    return this.entries.get(id) ?? this.offered.get(id)
  }

  /** As it was before it was changed here, if it was since. Git may also have set it back to an older state. */
  before(mine: Entry): Entry | undefined {
    const agreed = this.base(mine.id)
    return agreed && timeOf(agreed) < timeOf(mine) ? agreed : undefined
  }

  set(entries: readonly Entry[]): void {
    this.entries.put(entries)
    this.offered.drop(entries.map(({ id }) => id))
  }

  /** The server has it no longer. What goes up again from here is still made from `base`. */
  forget(id: string, base?: Entry): void {
    if (base) this.offered.put([base])
    else this.offered.drop([id])
    this.entries.drop([id])
  }

  /**
   * Whether the server has an older version of one than it had before, as once a backup of it was restored. What both
   * had last tells nothing then. Those in `touched` have changed since the times were read.
   */
  isSetBack(times: ReadonlyMap<string, Timestamp>, touched: ReadonlySet<string>): boolean {
    return this.entries.list.some(
      entry => !touched.has(entry.id) && (times.get(entry.id) ?? Infinity) < timeOf(entry),
    )
  }

  clear(): void {
    for (const entries of [this.entries, this.offered]) entries.drop(entries.list.map(({ id }) => id))
  }
}

/** A list that is kept in a file. */
class Entries<Entry extends Synced> {
  private readonly file: string
  private readonly byId: Map<string, Entry>

  constructor(file: string) {
    this.file = file
    this.byId = new Map(readJson<readonly Entry[]>(file, []).map(entry => [entry.id, entry]))
  }

  get(id: string): Entry | undefined {
    return this.byId.get(id)
  }

  get list(): readonly Entry[] {
    return [...this.byId.values()]
  }

  put(entries: readonly Entry[]): void {
    const news = entries.filter(entry => this.byId.get(entry.id) !== entry)
    for (const entry of news) this.byId.set(entry.id, entry)
    if (news.length) this.save()
  }

  drop(ids: readonly string[]): void {
    const gone = ids.filter(id => this.byId.delete(id))
    if (gone.length) this.save()
  }

  private save(): void {
    // Once a copy is nobody's here any more, what still comes in for it is kept nowhere.
    if (known.get(this.file) !== this) return
    saveTextSoon(this.file, () => listContent(this.byId.values()), SAVE_AFTER_MS)
  }
}

const entriesIn = <Entry extends Synced>(file: string): Entries<Entry> => {
  const entries = (known.get(file) as Entries<Entry> | undefined) ?? new Entries<Entry>(file)
  known.set(file, entries)
  return entries
}

export class AgreedCards extends Agreed<BoardCard> {
  private readonly sent = new Unanswered<BoardCard>()

  constructor(remoteId: string) {
    super('cards', remoteId)
  }

  override offer(cards: readonly BoardCard[]): void {
    super.offer(cards)
    for (const card of cards) this.sent.sending(card.id, card)
  }

  /** The server answered that it didn't take what was sent last of these. */
  refused(ids: Iterable<string>): void {
    for (const id of ids) this.sent.refused(id)
  }

  override set(cards: readonly BoardCard[]): void {
    super.set(cards)
    for (const { id } of cards) this.sent.settle(id)
  }

  override forget(id: string, base?: BoardCard): void {
    super.forget(id, base)
    this.sent.settle(id)
  }

  override clear(): void {
    super.clear()
    this.sent.clear()
  }

  /** What a card here and a teammate's version of it were made from, if it was changed here since. */
  beforeBoth(mine: BoardCard, theirs: BoardCard): BoardCard | undefined {
    const before = this.before(mine)
    const sent = this.sent.of(mine.id)
    return before && sent.length ? baseWithSent(before, sent, theirs) : before
  }

  /** The runs that finished some cards; nothing while it isn't known how the server has them. */
  finishedRuns(ids: readonly string[]): readonly string[] | undefined {
    const cards = ids.flatMap(id => this.get(id) ?? [])
    if (cards.length < ids.length) return undefined
    return cards.flatMap(({ column, taskId }) => (isFinishedColumn(column) && taskId ? taskId : []))
  }
}

/** Takes what was kept of a copy off this computer. */
export const forgetAgreed = (remoteId: string): void => {
  for (const file of [...filesOf('cards', remoteId), ...filesOf('sprints', remoteId)]) {
    known.delete(file)
    flushSave(file)
    rmSync(file, { force: true })
  }
}

/** Where the agreed ones lie, and those that were offered. */
const filesOf = (kind: keyof typeof FOLDERS, remoteId: string): readonly [string, string] => {
  const folder = join(dataDir(), FOLDERS[kind])
  return [join(folder, `${remoteId}.json`), join(folder, `${remoteId}.offered.json`)]
}
