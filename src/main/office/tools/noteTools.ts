/** The tools for the team's notes. The person's scratchpads are neither seen nor changed through them. */
import { z } from 'zod'
import type { BoardCard } from '../../../shared/board/board'
import type { Note } from '../../../shared/documents/notes'
import { listing, refusal, type ToolReply } from '../../tools/toolReply'
import { noteView, searchNotes } from '../../tools/workspaceQueries'
import { texts } from './inputs'
import { JOINED, noteSeen, renamed, titleBy, withOthers } from './notesSeen'
import { defineTool } from './tool'

const notesList = defineTool({
  name: 'notes_list',
  description: "List the project's notes (id, title, linked cards, last edit).",
  input: {},
  readOnly: true,
  // Lists teamNotes and not office.notes, the wider list in which notes_write can also meet a
  // person's scratchpad.
  run: ({ office }) => listing(office.teamNotes.map(noteView)),
})

const notesRead = defineTool({
  name: 'notes_read',
  description: 'Read a note.',
  input: { id: z.string() },
  readOnly: true,
  run: ({ office, agent }, { id }) => {
    const note = office.teamNote(id)
    if (!note) return refusal(`No note ${id}.`)
    // Recorded so that a later notes_write with this id can tell whether others changed the note
    // since this reading.
    noteSeen(agent, note)
    return { text: `# ${note.title}\n\n${note.body}` }
  },
})

const notesSearch = defineTool({
  name: 'notes_search',
  description:
    'Find notes and documents by words in their title or body, with a snippet around each match. Read one in full with notes_read.',
  input: { query: z.string().describe('Words that must all appear') },
  readOnly: true,
  run: ({ office }, { query }) => {
    const found = searchNotes(office.teamNotes, query)
    // No match is an ordinary answer and not a refusal, and repeats the query so the agent can see
    // what to change.
    return found.length ? listing(found) : { text: `No notes match “${query}”.` }
  },
})

const notesWrite = defineTool({
  name: 'notes_write',
  description:
    "Write a work note: a handoff, a finding, a decision you made, something for whoever picks this up. On a card (the one you're working on, or one named in cardIds) it goes under that card's Work notes, otherwise into the team's notes. It is not for deliverables the user keeps: doc_create is. With id, it replaces that note.",
  input: { id: z.string().optional(), title: z.string(), body: z.string(), cardIds: texts.optional() },
  alwaysLoad: true,
  run: ({ office, agent }, { id, title, body, cardIds }) => {
    const by = agent.info.id
    // Serves both ways onto a card: without noteId it saves a new work note, with one it replaces
    // that note on the card that holds it.
    const onCard = (card: BoardCard, noteId?: string): ToolReply => {
      const saved = office.saveWorkNote(card, { id: noteId, title, body }, by)
      return { text: `Saved work note ${saved.id} on “${card.title}”.` }
    }
    // Records the body that the agent sent, even if the note was saved with text of others joined
    // to it, so that their unread lines don't count as seen.
    const saved = (note: Note): ToolReply => {
      noteSeen(agent, { ...note, body })
      return { text: `Saved ${note.team ? 'team note' : 'note'} ${note.id}.` }
    }
    if (id) {
      const note = office.notes.find(each => each.id === id)
      // A scratchpad is refused in the same words notes_read uses for an id it can't find, so the
      // agent doesn't learn that it exists. This has to come before anything is written.
      if (note?.individual) return refusal(`No note ${id}.`)
      // Work notes are kept on their cards, so an id can belong to one of those instead. They are
      // replaced there and don't go through the joining below.
      const holder = office.board.list.find(({ workNotes }) => workNotes?.some(each => each.id === id))
      if (holder) return onCard(holder, id)
      // Undefined either because there is no such note or because the texts can't be joined. The
      // next check asks for note as well, so that just the second case is refused.
      const joined = note && withOthers(agent, note, body)
      if (note && joined === undefined) {
        return refusal(
          `Note ${id} was changed since you last read it. Read it again, and keep what others wrote.`,
        )
      }
      if (note) {
        // With cardIds left out the patch holds undefined for them, while an empty list is truthy
        // and goes through office.cardIds like any other.
        const patch = {
          id,
          title: titleBy(agent, note, title),
          body: joined,
          cardIds: cardIds && office.cardIds(cardIds),
        }
        const written = office.rewriteNote(agent, patch)
        const { text } = saved(written)
        return { text: text + (joined === body ? '' : JOINED) + renamed(written, title) }
      }
    }
    // The first id that leads to a card wins, and the rest are not used. With an unknown id
    // followed by those of cards B and C, the note goes under B.
    const named = cardIds?.map(cardId => office.cardByAnyId(cardId)).find(Boolean)
    // A card that was named beats the one being worked on. If neither exists, the text becomes a
    // team note.
    const card = named ?? office.turnWork(agent)?.card
    if (card) return onCard(card)
    return saved(office.saveNote({ title, body, team: true }, by))
  },
})

export const NOTE_TOOLS = [notesList, notesRead, notesSearch, notesWrite]
