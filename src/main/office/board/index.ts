/** Cards and notes as records, and what of them goes to the team server. Nothing here runs a card. */
import type { Note } from '../../../shared/documents/notes'
import type { Room } from '../methods'
import { boardMethods } from './board'
import { cardMethods } from './cardChanges'
import { heldByGitMethods } from './heldByGit'
import { notesMethods } from './notes'
import { sharingMethods } from './sharing'
import { sprintSavingMethods } from './sprintSaving'
import { tidyNotesMethods } from './tidyNotes'

class BoardFields {
  /** The changed cards that still have to go to the team server. */
  readonly pushCards = new Set<string>()
  /** The notes that are still to be written, as their files have them. */
  readonly notesDue = new Map<string, Note | undefined>()
  /** The person knows that notes can't be written. */
  toldOfNotes = false
  /** Cards came from elsewhere since the opening, maybe with a description that their sections don't follow. */
  hasBroughtCards = false
  /** What git was seen to hold in the project's folder. */
  heldByGit: string | undefined
  /** When the lists may be written again that git holds. */
  listsFreeFrom = 0
  /** The notes whose window has left a live room, as it saved them then: teammates may have some of that already. */
  readonly notesHeard = new Map<string, string>()
  /** Aborted once the project has joined the team server, or nobody is signed in there. */
  readonly joined = new AbortController()
  readonly openedAt = Date.now()
  /** When something last came from a teammate's computer. */
  heardTeamAt = 0
}

export const boardRoom = {
  methods: [
    boardMethods,
    cardMethods,
    heldByGitMethods,
    notesMethods,
    sharingMethods,
    sprintSavingMethods,
    tidyNotesMethods,
  ],
  fields: () => new BoardFields(),
} as const satisfies Room
