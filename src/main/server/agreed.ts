/**
 * The cards, notes and sprints as the server and this computer both had them last, also while the app was closed. What was
 * changed on either side since, and what was deleted there, is told from that.
 */
import { createHash } from 'node:crypto'
import { readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { takingTurns } from '../../shared/basics/takingTurns'
import type { Timestamp } from '../../shared/basics/timestamp'
import { dataDir } from '../files/dataDir'
import { listContent } from '../files/recordJson'
import { flushSave, readJson, saveTextSoon, writeTextSoon } from '../files/store'
import type { Table } from './serverCopy'
import { fromNoteRow, type NoteRow, type Synced, timeOf } from './syncRows'

const SAVE_AFTER_MS = 1000

/** By their places. A sync may follow another one whose last writes are still on their way. */
const known = new Map<string, Entries<Synced>>()

/** By the place of the cards. */
const turns = new Map<string, ReturnType<typeof takingTurns>>()

const TABLES: readonly Table[] = ['cards', 'notes', 'sprints']

export class Agreed<Entry extends Synced> {
  private readonly entries: Entries<Entry>
  /** What they were that the server has no longer and that go up again from here. */
  private readonly gone: Entries<Entry>
  /** What was sent and has no answer yet. It may have got lost, so the server may have it, and others may have changed it. */
  private readonly sent: Entries<Entry>

  constructor(table: Table, remoteId: string) {
    const [agreed, gone, sent] = placesOf(table, remoteId)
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

  /** What was sent of one, if that has no answer yet. */
  sentOf(id: string): Entry | undefined {
    return this.sent.get(id)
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

  /** To be called once what is here has them: after a crash, what is missing there would count as taken out. */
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
}

/** Records that are kept in a file, or in a folder: each in a file of its own, as their texts may be long. */
class Entries<Entry extends Synced> {
  private readonly place: string
  private readonly byId: Map<string, Entry>

  constructor(place: string) {
    this.place = place
    const entries = isFolder(place) ? entriesApart(place) : readJson<readonly Synced[]>(place, [])
    this.byId = new Map((entries as readonly Entry[]).map(entry => [entry.id, entry]))
  }

  get(id: string): Entry | undefined {
    return this.byId.get(id)
  }

  get list(): readonly Entry[] {
    return [...this.byId.values()]
  }

  get files(): readonly string[] {
    return isFolder(this.place) ? [...this.byId.keys()].map(id => fileIn(this.place, id)) : [this.place]
  }

  put(entries: readonly Entry[]): void {
    const news = entries.filter(entry => this.byId.get(entry.id) !== entry)
    for (const entry of news) this.byId.set(entry.id, entry)
    this.save(news.map(({ id }) => id))
  }

  drop(ids: readonly string[]): void {
    this.save(ids.filter(id => this.byId.delete(id)))
  }

  private save(changed: readonly string[]): void {
    // Once a copy is nobody's here any more, what still comes in for it is kept nowhere.
    if (!changed.length || known.get(this.place) !== this) return
    if (!isFolder(this.place))
      return saveTextSoon(this.place, () => listContent(this.byId.values()), SAVE_AFTER_MS)
    for (const id of changed)
      void writeTextSoon(fileIn(this.place, id), JSON.stringify(this.byId.get(id) ?? null))
  }
}

const entriesIn = <Entry extends Synced>(place: string): Entries<Entry> => {
  const entries = (known.get(place) as Entries<Entry> | undefined) ?? new Entries<Entry>(place)
  known.set(place, entries)
  return entries
}

const isFolder = (place: string): boolean => !place.endsWith('.json')

/** An id may be longer than a file's name, and each write looks through the file's folder. */
const fileIn = (folder: string, id: string): string => {
  const name = createHash('sha256').update(id).digest('hex')
  return join(folder, name.slice(0, 2), `${name}.json`)
}

/** Earlier versions kept notes as the server's rows. Of one that was only offered to it, nobody knows whether it is there. */
type Row = NoteRow & { readonly isOffered?: boolean }

const entriesApart = (folder: string): readonly Synced[] =>
  filesBelow(folder).flatMap(file => {
    const kept = readJson<Synced | Row | null>(file, null)
    if (!kept) rmSync(file, { force: true }) // It was dropped.
    if (!kept || !('updated_at' in kept)) return kept ?? []
    return kept.isOffered ? [] : fromNoteRow(kept, '')
  })

const filesBelow = (folder: string): readonly string[] => {
  try {
    const names = readdirSync(folder, { recursive: true, encoding: 'utf8' })
    return names.filter(name => name.endsWith('.json')).map(name => join(folder, name))
  } catch {
    return []
  }
}

/**
 * Whoever reads or writes a copy takes turns with all others here, or what is agreed would be of another moment. A sync may
 * follow another one whose last requests are still on their way.
 */
export const turnsWith = (remoteId: string): ReturnType<typeof takingTurns> => {
  const [place] = placesOf('cards', remoteId)
  const inTurn = turns.get(place) ?? takingTurns()
  turns.set(place, inTurn)
  return inTurn
}

/** Takes what was kept of a copy off this computer. */
export const forgetAgreed = (remoteId: string): void => {
  for (const place of TABLES.flatMap(table => placesOf(table, remoteId))) {
    const files = known.get(place)?.files ?? [place]
    known.delete(place)
    for (const file of files) flushSave(file) // Or a write on its way would bring it back.
    rmSync(place, { force: true, recursive: true })
  }
}

/** Where the agreed ones lie, those that the server has no longer, and those that were sent. */
const placesOf = (table: Table, remoteId: string): readonly [string, string, string] => {
  const place = join(dataDir(), `team-${table}`, remoteId)
  return [table === 'notes' ? place : `${place}.json`, `${place}.gone.json`, `${place}.sent.json`]
}
