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

/** By their files. A sync may follow another one whose last writes are still on their way. */
const known = new Map<string, NoteRow | undefined>()

/** The folders of copies that this computer follows no longer. What still comes in for them is kept nowhere. */
const left = new Set<string>()

export class AgreedNotes {
  private readonly folder: string

  constructor(remoteId: string) {
    this.folder = folderOf(remoteId)
    left.delete(this.folder)
  }

  get(id: string): NoteRow | undefined {
    const file = this.file(id)
    if (!known.has(file)) known.set(file, readJson<NoteRow | null>(file, null) ?? undefined)
    return known.get(file)
  }

  /** To be called once the note's own file has it: after a crash, what is missing there would count as taken out. */
  set(row: NoteRow): void {
    if (left.has(this.folder)) return
    const file = this.file(row.id)
    known.set(file, row)
    void writeTextSoon(file, JSON.stringify(row))
  }

  /** The server has it no longer. */
  forget(id: string): void {
    if (!this.get(id)) return
    const file = this.file(id)
    known.set(file, undefined)
    void writeTextSoon(file, 'null')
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
  left.add(folder)
  for (const file of known.keys()) {
    if (!file.startsWith(folder)) continue
    known.delete(file)
    flushSave(file) // Or a write that is on its way would bring it back.
  }
  rmSync(folder, { recursive: true, force: true })
}

const folderOf = (remoteId: string): string => join(dataDir(), 'team-notes', remoteId)

/** Whether a note says something else than its row. A note that is read from its file has one more line end. */
export const isChanged = ({ title, body, cardIds }: Note, row: NoteRow): boolean =>
  title !== row.title || body.trim() !== (row.body ?? '').trim() || !sameValue(cardIds, row.card_ids ?? [])
