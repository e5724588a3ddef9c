/** Notes and handoffs. */
import type { NoteAction } from '../../../shared/channels/actions'
import { mergeTexts, withHeard } from '../../../shared/documents/mergeTexts'
import type { Handlers } from './handlers'

export const NOTE_ACTIONS: Handlers<NoteAction> = {
  // What was typed into a note that is gone must not come back as a new one, for everyone to read.
  note_save: (office, { note, isNew = false, before, isHeard = false }) => {
    const known = office.notes.find(({ id }) => id === note.id)
    if (note.id !== undefined && !isNew && !known) return
    // Mostly nobody else wrote meanwhile, and a long text takes a while to compare.
    const hasNews = known && before !== undefined && known.body.trim() !== before.trim()
    const { body } = note
    const start = hasNews && isHeard && body !== undefined ? withHeard(before, body, known.body) : before
    const whole = hasNews && body !== undefined ? mergeTexts(start ?? '', body, known.body) : body
    const saved = office.saveNote(whole === undefined ? note : { ...note, body: whole })
    if (isHeard) office.notesHeard.set(saved.id, saved.body)
  },
  note_delete: (office, { id }) => office.deleteNote(id),
  handoff_create: (office, action) => office.createHandoff(action),
  handoff_pickup: (office, { id }) => office.pickUpHandoff(id),
  handoff_dismiss: (office, { id }) => {
    const handoff = office.handoffs.find(known => known.id === id)
    if (handoff?.status !== 'open') return
    office.saveHandoff({ ...handoff, status: 'picked-up', pickedUpBy: `${office.me} (dismissed)` })
  },
}
