/** Notes and handoffs. */
import type { NoteAction } from '../../../shared/channels/actions'
import type { Handlers } from './handlers'

export const NOTE_ACTIONS: Handlers<NoteAction> = {
  note_save: (office, { note }) => office.saveNote(note),
  note_delete: (office, { id }) => office.deleteNote(id),
  handoff_create: (office, action) => office.createHandoff(action),
  handoff_pickup: (office, { id }) => office.pickUpHandoff(id),
  handoff_dismiss: (office, { id }) => {
    const handoff = office.handoffs.find(known => known.id === id)
    if (handoff?.status !== 'open') return
    office.saveHandoff({ ...handoff, status: 'picked-up', pickedUpBy: `${office.me} (dismissed)` })
  },
}
