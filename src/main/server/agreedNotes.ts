/**
 * The notes as the server and this computer both had them last. What either side changed since is told from that, so
 * it is kept for each note, also while the app is closed.
 */
import { createHash } from 'node:crypto'
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { sameValue } from '../../shared/basics/sameValue'
import type { Note } from '../../shared/documents/notes'
import { dataDir } from '../files/dataDir'
import { flushSave, readJson, writeTextSoon } from '../files/store'
import type { NoteRow } from './syncRows'

/** By their folders, then by their files. A sync may follow another one whose last writes are still on their way. */
const known = new Map<string, Map<string, NoteRow | null>>()

export class AgreedNotes {
  private readonly folder: string
  private readonly rows: Map<string, NoteRow | null>

  constructor(remoteId: string) {
    this.folder = folderOf(remoteId)
    this.rows = known.get(this.folder) ?? new Map()
    known.set(this.folder, this.rows)
  }

  get(id: string): NoteRow | undefined {
    const file = this.file(id)
    if (!this.rows.has(file)) this.rows.set(file, readJson<NoteRow | null>(file, null))
    return this.rows.get(file) ?? undefined
  }

  /** To be called once the note's own file has it: after a crash, what is missing there would count as taken out. */
  set(row: NoteRow): void {
    this.save(row.id, row)
  }

  /** The server has it no longer. */
  forget(id: string): void {
    if (this.get(id)) this.save(id, null)
  }

  private save(id: string, row: NoteRow | null): void {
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
