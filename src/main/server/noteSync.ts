/**
 * Keeps a project's notes and their copy on the team server the same, without anybody's words getting lost: a row is
 * only replaced by one that was made from it, and what both sides wrote since they agreed is brought together here.
 */
import type { Timestamp } from '../../shared/basics/timestamp'
import { commonText, withSent } from '../../shared/documents/mergeTexts'
import type { Note } from '../../shared/documents/notes'
import { stamped } from '../files/versions'
import type { SyncTarget } from '../office/board/sharing'
import { AgreedNotes, isChanged } from './agreedNotes'
import type { ServerCopy } from './serverCopy'
import { fromNoteRow, isSoundId, type NoteRow, timeOf, toNoteRow } from './syncRows'

type Sides = {
  readonly copy: ServerCopy
  readonly target: SyncTarget
  readonly userId: string
  /** Has all be merged again, once the server has had time to tell of a deletion. */
  readonly mergeSoon: () => void
}

/** All but what is heard takes its turns. */
export class NoteSync {
  private readonly sides: Sides
  private readonly agreed: AgreedNotes
  /** What came live since the last turn: a row, or nothing where one was deleted. */
  private readonly arrived = new Map<string, NoteRow | undefined>()
  /** What was taken off the server from here, until it tells of that: what it tells of them before is out of date. */
  private readonly removed = new Set<string>()
  /** What was deleted here and waits for its turn to be taken off the server. */
  private readonly deleted = new Set<string>()
  private hasEnded = false

  constructor(sides: Sides) {
    this.sides = sides
    this.agreed = new AgreedNotes(sides.copy.remoteId)
  }

  end(): void {
    this.hasEnded = true
  }

  hear(row: NoteRow): void {
    if (isSoundId(row.id) && !this.removed.has(row.id)) this.arrived.set(row.id, row)
  }

  /** If it `isBack`, somebody has written the note again since. */
  hearDeletion(id: string, isBack = false): void {
    if (!this.removed.delete(id) && !isBack) this.arrived.set(id, undefined)
  }

  /** A note was deleted here. Nothing that still comes in brings it back before `remove` has had its turn. */
  hearLocalDeletion(id: string): void {
    this.deleted.add(id)
  }

  async takeArrived(): Promise<void> {
    const gone = [...this.arrived].flatMap(([id, row]) => (row ? [] : id))
    // A merge may have brought it back since the server told of that.
    const rows = gone.length ? await this.sides.copy.rowsOf('notes', gone) : []
    const back = new Set(rows.map(({ id }) => id))
    const arrived = [...this.arrived]
    this.arrived.clear()
    for (const [id, row] of arrived) {
      if (row || back.has(id)) continue
      this.sides.target.applyRemote({ deleteNote: id })
      this.agreed.forget(id)
    }
    this.take(arrived.flatMap(([, row]) => (row && this.isNewer(row) ? row : [])))
  }

  /** A row that was written from here has come back, maybe with a later time than it was sent with. */
  async takeEcho(id: string, at: Timestamp): Promise<void> {
    if (!this.agreed.get(id) || at <= this.agreedAt(id)) return
    const row = await this.sides.copy.row('notes', id)
    if (row && this.isNewer(row)) this.take([row])
  }

  async merge(): Promise<void> {
    const { copy, target } = this.sides
    this.removed.clear()
    const times = await copy.times('notes')
    const here = new Map(target.notes().map(note => [note.id, note]))
    const isNews = (id: string, at: Timestamp): boolean => {
      const note = here.get(id)
      const base = this.agreed.base(id)
      return isSoundId(id) && (!note || at > (base ? timeIn(base) : timeOf(note)))
    }
    let first = Infinity
    for (const [id, at] of times) if (isNews(id, at)) first = Math.min(first, at)
    const rows = first === Infinity ? [] : await copy.rowsSince('notes', first)
    this.take(rows.filter(row => !this.hasArrived(row.id) && isNews(row.id, timeIn(row))))

    for (const { id, updated_at: at } of rows) times.set(id, Date.parse(at))
    const mine = target.notes().filter(({ id }) => isSoundId(id) && !this.hasArrived(id))
    for (const note of mine) {
      const { id } = note
      const at = times.get(id)
      const row = this.agreed.get(id)
      if (at === timeOf(note) && !row) this.agreed.set(this.rowOf(note))
      else if (at !== undefined && !(row && !isChanged(note, row))) await this.send(id)
    }
    const added = mine.flatMap(note => (times.has(note.id) ? [] : this.rowOf(note)))
    const ids = await this.add(added)
    for (const { id } of added) if (!ids.has(id)) await this.send(id)
  }

  /** Writes the rows that aren't there yet, and gives their ids. */
  private async add(rows: readonly NoteRow[]): Promise<ReadonlySet<string>> {
    const news = rows.filter(({ id }) => !this.agreed.base(id))
    this.agreed.offer(news)
    const ids = await this.sides.copy.add('notes', rows)
    for (const row of rows) if (ids.has(row.id)) this.agreed.set(row)
    // What is there instead was never made from these.
    for (const { id } of news) if (!ids.has(id)) this.agreed.forget(id)
    return ids
  }

  /** Sends a note as it is now, unless the server has it so. */
  async send(id: string): Promise<void> {
    const { copy, target } = this.sides
    const note = target.notes().find(other => other.id === id)
    const before = this.agreed.get(id)
    if (!note || !isSoundId(id) || (before && !isChanged(note, before))) return
    const row = this.rowOf(before ? stamped(fromNoteRow(before, ''), note) : note)
    if (before) this.agreed.sent.sending(id, row.body ?? '')
    const isWritten = before ? await copy.replace('notes', before, row) : (await this.add([row])).has(id)
    if (isWritten) return this.agreed.set(row)
    if (before) this.agreed.sent.refused(id)
    const theirs = await copy.row('notes', id)
    // Whoever deleted it just now says so. What was deleted while apart comes back with the next merge.
    if (!theirs) return this.sides.mergeSoon()
    const common = commonText(theirs.body ?? '', note.body)
    this.take([theirs], fromNoteRow({ ...theirs, body: common }, ''))
  }

  /** Takes a note off the server: it was deleted here, or is nobody else's any more. */
  async remove(id: string): Promise<void> {
    this.deleted.delete(id)
    const isAwaited = this.removed.has(id)
    this.removed.add(id)
    if (this.arrived.has(id)) this.arrived.set(id, undefined)
    const wasThere = await this.sides.copy.remove('notes', id)
    // A private note is taken off at each change, and the server may yet tell of the first time.
    if (!wasThere && !isAwaited) this.removed.delete(id)
    this.agreed.forget(id)
  }

  /**
   * Takes over rows. What comes of them and of what changed here is sent by the office. `common` is for a note that
   * both sides have changed when nobody knows what it was before.
   */
  private take(found: readonly NoteRow[], common?: Note): void {
    const rows = found.filter(({ id }) => !this.deleted.has(id))
    if (this.hasEnded || !rows.length) return
    const { target, userId } = this.sides
    const agreed = new Map<string, Note>()
    for (const theirs of rows) {
      const { id } = theirs
      const row = this.agreed.base(id)
      const before = row ? fromNoteRow(row, userId) : (target.noteBefore(id) ?? common)
      if (!before) continue
      const body = withSent(before.body, this.agreed.sent.of(id), theirs.body ?? '')
      agreed.set(id, { ...before, body })
    }
    target.applyRemote({ notes: rows.map(row => fromNoteRow(row, userId)), agreed })
    for (const row of rows) this.agreed.set(row)
  }

  private rowOf(note: Note): NoteRow {
    return toNoteRow(this.sides.copy.remoteId, note, this.sides.userId)
  }

  /** Whether the next turn takes something over for a note. The server may also tell late of what is known here. */
  private hasArrived(id: string): boolean {
    const row = this.arrived.get(id)
    return this.arrived.has(id) && (!row || this.isNewer(row))
  }

  private isNewer(row: NoteRow): boolean {
    return timeIn(row) > this.agreedAt(row.id)
  }

  private agreedAt(id: string): Timestamp {
    const row = this.agreed.get(id)
    return row ? timeIn(row) : -1
  }
}

const timeIn = ({ updated_at: at }: NoteRow): Timestamp => Date.parse(at)
