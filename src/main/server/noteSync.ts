/**
 * Keeps a project's notes and their copy on the team server the same, without anybody's words getting lost: a row is
 * only replaced by one that was made from it, and what both sides wrote since they agreed is brought together here.
 */
import type { Timestamp } from '../../shared/basics/timestamp'
import { commonText } from '../../shared/documents/mergeTexts'
import type { Note } from '../../shared/documents/notes'
import { stamped } from '../files/versions'
import type { SyncTarget } from '../office/board/sharing'
import { AgreedNotes, isChanged } from './agreedNotes'
import type { ServerCopy } from './serverCopy'
import { Told } from './told'
import { fromNoteRow, isAgents, isSoundId, type NoteRow, timeOf, toNoteRow } from './syncRows'

/** How long a deletion is on its way at most while the server answers, in milliseconds. */
const LATE_MS = 10_000

type Sides = {
  readonly copy: ServerCopy
  readonly target: SyncTarget
  readonly userId: string
}

/** All but what is heard takes its turns. */
export class NoteSync {
  private readonly sides: Sides
  private readonly agreed: AgreedNotes
  private readonly told = new Told()
  /** What was deleted here and waits for its turn to be taken off the server, and when that was. */
  private readonly deleted = new Map<string, Timestamp>()
  private hasEnded = false

  constructor(sides: Sides) {
    this.sides = sides
    this.agreed = new AgreedNotes(sides.copy.remoteId)
  }

  end(): void {
    this.hasEnded = true
  }

  /** The server tells that a note was written at that time, or deleted. */
  hear(id: string, at?: Timestamp): void {
    this.told.hear(id, at)
  }

  /** A note was deleted here. Nothing that still comes in brings it back before `removeDeleted` has had its turn. */
  hearLocalDeletion(id: string): void {
    this.deleted.set(id, Date.now())
  }

  /** Takes over what the server told of, unless it is known here by now. */
  takeTold(): Promise<void> {
    return this.told.take(this.agreed, async ids => {
      await this.look(ids)
      for (const id of ids) if (!this.agreed.get(id)) await this.send(id)
    })
  }

  /**
   * Takes over some notes as the server has them now, or has them no longer. What was changed here in one that somebody
   * deleted, and they never saw, is to bring it back.
   */
  private async look(ids: readonly string[]): Promise<void> {
    const { copy, target } = this.sides
    const { rows, gone } = await copy.look('notes', ids)
    const here = new Map(target.notes().map(note => [note.id, note]))
    this.take(rows, theirs => {
      const mine = here.get(theirs.id)
      return mine && fromNoteRow({ ...theirs, body: commonText(theirs.body ?? '', mine.body) }, '')
    })
    for (const id of gone) {
      const [note, before] = [here.get(id), this.agreed.get(id)]
      if (!before) continue
      this.agreed.forget(id)
      if (note && !isChanged(note, before)) target.applyRemote({ deleteNote: id })
    }
  }

  async merge(): Promise<void> {
    const { copy, target } = this.sides
    await this.removeLate()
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
    this.take(rows.filter(row => isNews(row.id, timeIn(row))))

    for (const { id, updated_at: at } of rows) times.set(id, Date.parse(at))
    const mine = target.notes().filter(({ id }) => isSoundId(id))
    for (const note of mine) {
      const { id } = note
      const at = times.get(id)
      const row = this.agreed.get(id)
      if (at === timeOf(note) && !row) this.agreed.set(this.rowOf(note))
      else if (at !== undefined && !(row && !hasNews(note, row))) await this.send(id)
    }
    // Of one that is missing there, the server may have told by now that somebody has just deleted it.
    const added = mine.flatMap(note => (times.has(note.id) || this.told.has(note.id) ? [] : this.rowOf(note)))
    const ids = await this.add(added)
    for (const { id } of added) if (!ids.has(id)) await this.send(id)
  }

  /** Writes the rows that aren't there yet, and gives their ids. */
  private async add(rows: readonly NoteRow[]): Promise<ReadonlySet<string>> {
    this.agreed.offer(rows)
    const ids = await this.sides.copy.add('notes', rows)
    for (const row of rows) {
      if (ids.has(row.id)) this.agreed.set(row)
      else this.agreed.refused(row.id)
    }
    return ids
  }

  /** Sends a note as it is now, unless the server has it so. */
  async send(id: string): Promise<void> {
    const { agreed, sides } = this
    if (agreed.isInDoubt(id)) await this.look([id])
    const note = sides.target.notes().find(other => other.id === id)
    const before = agreed.get(id)
    if (!note || !isSoundId(id) || (before && !hasNews(note, before))) return
    const row = this.rowOf(before ? stamped(fromNoteRow(before, ''), note) : note)
    if (before ? await this.replace(before, row) : (await this.add([row])).has(id)) return
    await this.look([id])
    // Somebody has just deleted it.
    if (before && !agreed.get(id)) await this.send(id)
  }

  private async replace(before: NoteRow, row: NoteRow): Promise<boolean> {
    const { agreed, sides } = this
    agreed.offer([row])
    const isWritten = await sides.copy.replace('notes', before, row)
    if (isWritten) agreed.set(row)
    else agreed.refused(row.id)
    return isWritten
  }

  /** Takes a note off the server that is nobody else's any more. */
  async remove(id: string): Promise<void> {
    await this.sides.copy.remove('notes', id)
    this.agreed.forget(id)
  }

  /**
   * Takes a note off the server that was deleted here, with what others were just writing in it. If the server was out of
   * reach for a while, they couldn't know, and what they have written brings it back.
   */
  async removeDeleted(id: string, { failed = false } = {}): Promise<void> {
    const { agreed, deleted } = this
    const isLate = failed || Date.now() - (deleted.get(id) ?? 0) > LATE_MS
    const base = agreed.base(id)
    // What is there although this computer knows nothing of it was brought back by somebody.
    if (isLate && base) await this.removeSeen(id, base.sent ? [base, base.sent] : [base])
    else if (base) await this.remove(id)
    deleted.delete(id)
  }

  /** Takes a note off the server if it says what it did when it was deleted here. Otherwise it comes back. */
  private async removeSeen(id: string, seen: readonly NoteRow[]): Promise<void> {
    const { agreed, deleted, sides } = this
    const [theirs] = (await sides.copy.look('notes', [id])).rows
    if (theirs && seen.every(row => isChanged(fromNoteRow(theirs, ''), row))) {
      deleted.delete(id)
      this.take([theirs])
    } else if (!theirs || (await sides.copy.remove('notes', id, timeIn(theirs)))) agreed.forget(id)
    // Somebody wrote in it at this moment.
    else await this.removeSeen(id, seen)
  }

  /** Takes off the server what was deleted here while it was out of reach, perhaps before a restart. */
  private async removeLate(): Promise<void> {
    const { deleted, sides } = this
    const here = new Set(sides.target.notes().map(({ id }) => id))
    for (const id of new Set([...deleted.keys(), ...sides.target.deletedNotes()]))
      if (!here.has(id)) await this.removeDeleted(id, { failed: true })
  }

  /**
   * Takes over rows. What comes of them and of what changed here is sent by the office. `common` is for notes that both
   * sides have changed when nobody knows what they were before.
   */
  private take(found: readonly NoteRow[], common?: (theirs: NoteRow) => Note | undefined): void {
    const rows = found.filter(({ id }) => !this.deleted.has(id))
    if (this.hasEnded || !rows.length) return
    const { target, userId } = this.sides
    const before = rows.flatMap(theirs => {
      const { id } = theirs
      const row = this.agreed.baseOf(theirs)
      const note = row ? fromNoteRow(row, userId) : (target.noteBefore(id) ?? common?.(theirs))
      return note ? [[id, note] as const] : []
    })
    target.applyRemote({ notes: rows.map(row => fromNoteRow(row, userId)), agreed: new Map(before) })
    for (const row of rows) this.agreed.set(row)
  }

  private rowOf(note: Note): NoteRow {
    return toNoteRow(this.sides.copy.remoteId, note, this.sides.userId)
  }
}

/** Whether a row lacks words of its note, or is from before the server knew whose documents are. */
const hasNews = (note: Note, row: NoteRow): boolean => isChanged(note, row) || (isAgents(note) && !row.extra)

const timeIn = ({ updated_at: at }: NoteRow): Timestamp => Date.parse(at)
