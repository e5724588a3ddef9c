/** Notes and handoffs. */
import type { NoteAction } from '../../../shared/channels/actions'
import type { Handlers } from './handlers'

export const NOTE_ACTIONS: Handlers<NoteAction> = {
  // What was typed into a note that is gone must not come back as a new one, for everyone to read.
  note_save: (office, { note, isNew = false }) =>
    note.id === undefined || isNew || office.notes.some(({ id }) => id === note.id)
      ? office.saveNote(note)
      : undefined,
  note_delete: (office, { id }) => office.deleteNote(id),
  handoff_create: (office, action) => office.createHandoff(action),
  handoff_pickup: (office, { id }) => office.pickUpHandoff(id),
  handoff_dismiss: (office, { id }) => {
    const handoff = office.handoffs.find(known => known.id === id)
    if (handoff?.status !== 'open') return
    office.saveHandoff({ ...handoff, status: 'picked-up', pickedUpBy: `${office.me} (dismissed)` })
  },
}
