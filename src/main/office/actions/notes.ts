/** Notes and handoffs. */
import type { NoteAction } from '../../../shared/channels/actions'
import { writeHandoff } from '../pending'
import type { Handlers } from './handlers'

export const NOTE_ACTIONS: Handlers<NoteAction> = {
  note_save: (office, { note }) => office.saveNote(note),
  note_delete: (office, { id }) => office.deleteNote(id),
  handoff_create: (office, action) => office.createHandoff(action),
  handoff_pickup: (office, { id }) => office.pickUpHandoff(id),
  handoff_dismiss: (office, { id }) => {
    const before = office.handoffs.find(handoff => handoff.id === id)
    if (!before) return
    const handoff = { ...before, status: 'picked-up', pickedUpBy: `${office.me} (dismissed)` } as const
    writeHandoff(office.folder, handoff)
    office.handoffs = office.handoffs.map(other => (other === before ? handoff : other))
    office.emit({ type: 'handoffs', handoffs: office.handoffs })
  },
}
