/**
 * The cards and sprints as the server and this computer both had them last, also while the app was closed. What was
 * changed on either side since, and what was deleted there, is told from that.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Timestamp } from '../../shared/basics/timestamp'
import { type BoardCard, isFinishedColumn } from '../../shared/board/board'
import { dataDir } from '../files/dataDir'
import { listContent } from '../files/recordJson'
import { flushSave, readJson, saveTextSoon } from '../files/store'
import { type Synced, timeOf } from './syncRows'

const SAVE_AFTER_MS = 1000

/** By their files. A sync may follow another one whose last writes are still on their way. */
const known = new Map<string, Map<string, Synced>>()

const FOLDERS = { cards: 'team-cards', sprints: 'team-sprints' } as const

export class Agreed<Entry extends Synced> {
  private readonly file: string
  private readonly entries: Map<string, Entry>
  /** What they were made from that are to be new on the server, until an answer says that it took them. */
  private readonly offered = new Map<string, Entry>()

  constructor(kind: keyof typeof FOLDERS, remoteId: string) {
    this.file = fileOf(kind, remoteId)
    const saved = () => readJson<readonly Entry[]>(this.file, [])
    const held = known.get(this.file) as Map<string, Entry> | undefined
    this.entries = held ?? new Map(saved().map(entry => [entry.id, entry]))
    known.set(this.file, this.entries)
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
    for (const entry of entries) if (!this.base(entry.id)) this.offered.set(entry.id, entry)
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
    const news = entries.filter(entry => this.entries.get(entry.id) !== entry)
    for (const entry of news) {
      this.entries.set(entry.id, entry)
      this.offered.delete(entry.id)
    }
    if (news.length) this.save()
  }

  /** The server has it no longer. What goes up again from here is still made from `base`. */
  forget(id: string, base?: Entry): void {
    if (base) this.offered.set(id, base)
    else this.offered.delete(id)
    if (this.entries.delete(id)) this.save()
  }

  /**
   * Whether the server has an older version of one than it had before, as once a backup of it was restored. What both
   * had last tells nothing then. Those in `touched` have changed since the times were read.
   */
  isSetBack(times: ReadonlyMap<string, Timestamp>, touched: ReadonlySet<string>): boolean {
    return [...this.entries.values()].some(
      entry => !touched.has(entry.id) && (times.get(entry.id) ?? Infinity) < timeOf(entry),
    )
  }

  clear(): void {
    this.entries.clear()
    this.offered.clear()
    this.save()
  }

  private save(): void {
    // Once a copy is nobody's here any more, what still comes in for it is kept nowhere.
    if (known.get(this.file) !== this.entries) return
    saveTextSoon(this.file, () => listContent(this.entries.values()), SAVE_AFTER_MS)
  }
}

export class AgreedCards extends Agreed<BoardCard> {
  constructor(remoteId: string) {
    super('cards', remoteId)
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
  for (const kind of ['cards', 'sprints'] as const) {
    const file = fileOf(kind, remoteId)
    known.delete(file)
    flushSave(file)
    rmSync(file, { force: true })
  }
}

const fileOf = (kind: keyof typeof FOLDERS, remoteId: string): string =>
  join(dataDir(), FOLDERS[kind], `${remoteId}.json`)
