/** The room in which everyone who has a note open writes the same text. */
import type { Awareness } from 'y-protocols/awareness'
import type { Doc } from 'yjs'

/** How a person shows to the others: their caret and their name are in this colour. */
export type Presence = { readonly name: string; readonly color: string }

/** One window's place in a note's room. */
export type NoteCollab = {
  /** Its rich text is the fragment "default". */
  readonly doc: Doc
  readonly awareness: Awareness
  readonly provider: { readonly awareness: Awareness }
  /** Runs what fills the empty document, so that two who do it at once write the text only once. */
  readonly seed: (noteId: string, markdown: string, write: () => void) => void
  /** Somebody has filled the document. */
  readonly isBegun: () => boolean
  /** Whether a saved text, with all that it says, has come into this one, and no earlier than the text `since`. */
  readonly holds: (saved: string, since?: string) => boolean
  /** Tells everyone that it has. */
  readonly tookIn: (saved: string, since?: string) => void
  /** Whether a text was saved that has all of this one, as far as is known here. */
  readonly isSaved: () => boolean
  /**
   * Takes out what others wrote since a text was saved, which is theirs to save. Of that they only learn which text
   * is left, since this window saves it.
   */
  readonly keepOwn: (text: () => string) => void
  /** The text that whoever left last saved then, unless `since` came in later. */
  readonly partingText: (since: string) => string | undefined
  /** Has this window take part in saving the text. */
  readonly enter: () => void
  /** Settles once all that the others had written by now is here, or they are silent. */
  readonly hearAll: () => Promise<void>
  /** How many others save it before this window does. */
  readonly place: () => number
  /** They didn't, so none of them is waited for until they are heard of again. */
  readonly takeTurn: () => void
  /** Everyone in the room but this window. */
  readonly peers: () => readonly Presence[]
}

export type LiveRoom = {
  readonly collab: NoteCollab
  readonly user: Presence
  /** Somebody was there already, so the text comes from them. */
  readonly heardFromPeers: boolean
}
