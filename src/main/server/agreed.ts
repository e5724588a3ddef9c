/**
 * The cards and sprints as the server and this computer both had them last, also while the app was closed. What was
 * changed on either side since, and what was deleted there, is told from that.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { takingTurns } from '../../shared/basics/takingTurns'
import type { Timestamp } from '../../shared/basics/timestamp'
import { type BoardCard, isFinishedColumn } from '../../shared/board/board'
import { baseWithSent } from '../../shared/server/teamCards'
import { dataDir } from '../files/dataDir'
import { listContent } from '../files/recordJson'
import { flushSave, readJson, saveTextSoon } from '../files/store'
import { type Synced, timeOf } from './syncRows'

const SAVE_AFTER_MS = 1000

/** By their files. A sync may follow another one whose last writes are still on their way. */
const known = new Map<string, Entries<Synced>>()

/** By the same files. */
const turns = new Map<string, ReturnType<typeof takingTurns>>()

const FOLDERS = { cards: 'team-cards', sprints: 'team-sprints' } as const

export class Agreed<Entry extends Synced> {
  private readonly entries: Entries<Entry>
  /** What they were that the server has no longer and that go up again from here. */
  private readonly gone: Entries<Entry>
  /** What was sent and has no answer yet. It may have got lost, so the server may have it, and others may have changed it. */
  private readonly sent: Entries<Entry>

  constructor(kind: keyof typeof FOLDERS, remoteId: string) {
    const [agreed, gone, sent] = filesOf(kind, remoteId)
    this.entries = entriesIn(agreed)
    this.gone = entriesIn(gone)
    this.sent = entriesIn(sent)
  }

  get(id: string): Entry | undefined {
    return this.entries.get(id)
  }

  /** When it was changed last, as far as both know. */
  timeOf(id: string): Timestamp {
    const entry = this.entries.get(id)
    return entry ? timeOf(entry) : -1
  }

  /** These go up now. Nothing newer of them does until it is known whether the server has them. */
  offer(entries: readonly Entry[]): void {
    this.sent.put(entries)
  }

  /** The server is known not to have what was sent last of these. */
  refused(ids: Iterable<string>): void {
    this.sent.drop([...ids])
  }

  /**
   * What was sent without an answer got there where the server has a version of that time. What was new and isn't there may
   * have been, and others may still bring back what they made from it.
   */
  settle(times: ReadonlyMap<string, Timestamp>): void {
    for (const entry of this.sent.list) {
      const { id } = entry
      if (times.get(id) === timeOf(entry)) this.set([entry])
      else if (!times.has(id) && !this.get(id)) this.forget(id, this.base(id))
    }
  }

  /** Those of some that were sent without an answer. */
  inDoubt(ids: readonly string[]): readonly string[] {
    return ids.filter(id => this.sent.get(id))
  }

  /** What all versions of it were made from, here and on the server. */
  base(id: string): Entry | undefined {
    return this.entries.get(id) ?? this.gone.get(id) ?? this.sent.get(id)
  }

  /** As it was before it was changed here, if it was since. Git may also have set it back to an older state. */
  before(mine: Entry): Entry | undefined {
    const agreed = this.base(mine.id)
    return agreed && timeOf(agreed) < timeOf(mine) ? agreed : undefined
  }

  set(entries: readonly Entry[]): void {
    this.entries.put(entries)
    const ids = entries.map(({ id }) => id)
    this.gone.drop(ids)
    this.sent.drop(ids)
  }

  /** The server has it no longer. What goes up again from here is still made from `base`. */
  forget(id: string, base?: Entry): void {
    for (const entries of [this.entries, this.gone, this.sent]) entries.drop([id])
    if (base) this.gone.put([base])
  }

  /**
   * Whether the server has an older version of one than it had before, as once a backup of it was restored. What both
   * had last tells nothing then.
   */
  isSetBack(times: ReadonlyMap<string, Timestamp>): boolean {
    return this.entries.list.some(entry => (times.get(entry.id) ?? Infinity) < timeOf(entry))
  }

  clear(): void {
    for (const entries of [this.entries, this.gone, this.sent]) entries.drop(entries.list.map(({ id }) => id))
  }

  /** What was sent of one, if that has no answer yet. */
  protected sentOf(id: string): Entry | undefined {
    return this.sent.get(id)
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
  constructor(remoteId: string) {
    super('cards', remoteId)
  }

  /**
   * What a card here and a teammate's version of it were made from, if it was changed here since. Where nobody knows that,
   * the newer of the two counts.
   */
  beforeBoth(mine: BoardCard, theirs: BoardCard): BoardCard | undefined {
    const base = this.base(mine.id)
    if (!base) return timeOf(mine) > timeOf(theirs) ? theirs : undefined
    const sent = this.sentOf(mine.id)
    const isSent = sent && timeOf(sent) === timeOf(theirs)
    const before = isSent ? sent : base
    if (timeOf(mine) <= timeOf(before)) return undefined
    return sent && !isSent ? baseWithSent(before, sent, theirs) : before
  }

  /** The runs that finished some cards; nothing while it isn't known how the server has them. */
  finishedRuns(ids: readonly string[]): readonly string[] | undefined {
    const cards = ids.flatMap(id => this.get(id) ?? [])
    if (cards.length < ids.length) return undefined
    return cards.flatMap(({ column, taskId }) => (isFinishedColumn(column) && taskId ? taskId : []))
  }
}

/**
 * Whoever reads or writes a copy takes turns with all others here, or what is agreed would be of another moment. A sync may
 * follow another one whose last requests are still on their way.
 */
export const turnsWith = (remoteId: string): ReturnType<typeof takingTurns> => {
  const [file] = filesOf('cards', remoteId)
  const inTurn = turns.get(file) ?? takingTurns()
  turns.set(file, inTurn)
  return inTurn
}

/** Takes what was kept of a copy off this computer. */
export const forgetAgreed = (remoteId: string): void => {
  for (const file of [...filesOf('cards', remoteId), ...filesOf('sprints', remoteId)]) {
    known.delete(file)
    flushSave(file)
    rmSync(file, { force: true })
  }
}

/** Where the agreed ones lie, those that the server has no longer, and those that were sent. */
const filesOf = (kind: keyof typeof FOLDERS, remoteId: string): readonly [string, string, string] => {
  const folder = join(dataDir(), FOLDERS[kind])
  const fileOf = (end: string): string => join(folder, `${remoteId}${end}.json`)
  return [fileOf(''), fileOf('.gone'), fileOf('.sent')]
}
