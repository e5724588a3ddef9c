/**
 * The notes as the server and this computer both had them last. What either side changed since is told from that, so
 * it is kept for each note, also while the app is closed.
 */
import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { sameValue } from '../../shared/basics/sameValue'
import type { Timestamp } from '../../shared/basics/timestamp'
import { withHeard } from '../../shared/documents/mergeTexts'
import type { Note } from '../../shared/documents/notes'
import { dataDir } from '../files/dataDir'
import { flushSave, readJson, writeTextSoon } from '../files/store'
import type { NoteRow } from './syncRows'

/** One that `isOffered` was to be new on the server, and no answer has said that it is. `sent` was to follow on it. */
type Kept = NoteRow & { readonly isOffered?: true; readonly sent?: NoteRow }

/** By their folders, then by their files. A sync may follow another one whose last writes are still on their way. */
const known = new Map<string, Map<string, Kept | null>>()

export class AgreedNotes {
  private readonly folder: string
  private readonly rows: Map<string, Kept | null>

  constructor(remoteId: string) {
    this.folder = folderOf(remoteId)
    this.rows = known.get(this.folder) ?? new Map()
    known.set(this.folder, this.rows)
  }

  get(id: string): Kept | undefined {
    const row = this.base(id)
    return row?.isOffered ? undefined : row
  }

  /** When it was changed last, as far as both know. */
  timeOf(id: string): Timestamp {
    const row = this.get(id)
    return row ? Date.parse(row.updated_at) : -1
  }

  /** What all versions of it were made from, here and on the server. */
  base(id: string): Kept | undefined {
    const file = this.file(id)
    if (!this.rows.has(file)) this.rows.set(file, readJson<Kept | null>(file, null))
    return this.rows.get(file) ?? undefined
  }

  /** What a row and the note here were made from. It may hold what was sent from here without an answer. */
  baseOf(theirs: NoteRow): NoteRow | undefined {
    const base = this.base(theirs.id)
    const sent = base?.sent
    if (!base || !sent) return base
    if (Date.parse(sent.updated_at) === Date.parse(theirs.updated_at)) return sent
    return { ...base, body: withHeard(base.body ?? '', sent.body ?? '', theirs.body ?? '') }
  }

  /** These go up now. The answer may get lost, and others may change them by then. */
  offer(rows: readonly NoteRow[]): void {
    for (const row of rows) {
      const before = this.get(row.id)
      this.save(row.id, before ? { ...before, sent: row } : { ...row, isOffered: true })
    }
  }

  /** The server answered that it didn't take what was sent last. */
  refused(id: string): void {
    const row = this.get(id)
    this.save(id, row ? { ...row, sent: undefined } : null)
  }

  isInDoubt(id: string): boolean {
    const row = this.base(id)
    return row?.isOffered === true || row?.sent !== undefined
  }

  /** To be called once the note's own file has it: after a crash, what is missing there would count as taken out. */
  set(row: NoteRow): void {
    this.save(row.id, row)
  }

  /** The server has it no longer. */
  forget(id: string): void {
    if (this.base(id)) this.save(id, null)
  }

  private save(id: string, row: Kept | null): void {
    const file = this.file(id)
    this.rows.set(file, row)
    // Once a copy is nobody's here any more, what still comes in for it is kept nowhere.
    if (known.get(this.folder) === this.rows) void writeTextSoon(file, JSON.stringify(row))
  }

  /** An id may be longer than a file's name, and each write looks through the file's folder. */
  private file(id: string): string {
    const name = createHash('sha256').update(id).digest('hex')
    return join(this.folder, name.slice(0, 2), `${name}.json`)
  }
}

/** Takes what was kept of a copy off this computer. */
export const forgetAgreedNotes = (remoteId: string): void => {
  const folder = folderOf(remoteId)
  const rows = known.get(folder)
  known.delete(folder)
  for (const file of rows?.keys() ?? []) flushSave(file) // Or a write on its way would bring it back.
  rmSync(folder, { recursive: true, force: true })
}

const folderOf = (remoteId: string): string => join(dataDir(), 'team-notes', remoteId)

/** Whether a note says something else than its row. A note that is read from its file has one more line end. */
export const isChanged = ({ title, body, cardIds }: Note, row: NoteRow): boolean =>
  title !== row.title || body.trim() !== (row.body ?? '').trim() || !sameValue(cardIds, row.card_ids ?? [])
