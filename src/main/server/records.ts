/** What sets a project's cards, notes and sprints apart on their way to the team server and back. */
import { sameValue } from '../../shared/basics/sameValue'
import { justAfter } from '../../shared/basics/timestamp'
import type { BoardCard } from '../../shared/board/board'
import { commonText, withHeard } from '../../shared/documents/mergeTexts'
import type { Note } from '../../shared/documents/notes'
import type { Sprint } from '../../shared/planning/sprints'
import { baseWithSent, isEdited } from '../../shared/server/teamCards'
import { difference } from '../files/versions'
import type { LocalChange, SyncTarget } from '../office/board/sharing'
import type { Agreed } from './agreed'
import type { ServerCopy } from './serverCopy'
import {
  fromCardRow,
  fromNoteRow,
  fromSprintRow,
  isAgents,
  isoTime,
  type Synced,
  timeOf,
  toCardRow,
  toNoteRow,
  toSprintRow,
} from './syncRows'
import type { Records } from './tableSync'

type Sides = {
  readonly copy: ServerCopy
  readonly target: SyncTarget
  readonly userId: string
  /** Sends once more what others couldn't see. */
  readonly push: (change: LocalChange) => void
}

/** The time of the version that something new on the server replaces: it has none. */
const NEVER = 0

export const cardRecords = (
  { copy, target, userId, push }: Sides,
  held: () => ReadonlySet<string>,
): Records<'cards', BoardCard> => ({
  table: 'cards',
  all: target.board,
  some: target.cards,
  deleted: target.deletedCards,
  held,
  fromRow: row => fromCardRow(row, userId),
  toRow: card => toCardRow(copy.remoteId, card, userId),
  write: (rows, before, times) => {
    const madeFrom = rows.map(({ id }) => [id, isoTime(before.get(id) ?? times?.get(id) ?? NEVER)])
    return copy.writeCards(rows, Object.fromEntries(madeFrom))
  },
  isEdited,
  likelyBase: newerCounts,
  baseWithSent,
  take: (cards, agreedCards) => target.applyRemote({ cards, agreedCards }),
  drop: id => target.applyRemote({ deleteCard: id }),
  sendAgain: card => push({ card }),
})

export const sprintRecords = ({ copy, target, userId, push }: Sides): Records<'sprints', Sprint> => ({
  table: 'sprints',
  all: target.sprints,
  some: ids => withIds(target.sprints(), ids),
  deleted: () => [],
  fromRow: fromSprintRow,
  toRow: sprint => toSprintRow(copy.remoteId, sprint, userId),
  write: (rows, before) => copy.writeEach('sprints', rows, before),
  isEdited: (now, before) => difference(before, now) === 'content',
  likelyBase: newerCounts,
  baseWithSent: before => before,
  take: (sprints, agreedSprints) => target.applyRemote({ sprints, agreedSprints }),
  sendAgain: sprint => push({ sprint }),
})

export const noteRecords = (
  { copy, target, userId, push }: Sides,
  agreed: Agreed<Note>,
): Records<'notes', Note> => {
  /** Whoever writes only a file's text leaves its time as it was. So what a note says tells whether it is another version. */
  const asVersion = (note: Note): Note => {
    const last = agreed.sentOf(note.id) ?? agreed.base(note.id)
    if (!last) return note
    if (!isChanged(note, last)) return { ...note, updatedAt: last.updatedAt }
    return timeOf(note) > timeOf(last) ? note : { ...note, updatedAt: justAfter(timeOf(last), note) }
  }
  return {
    table: 'notes',
    all: () => target.notes().map(asVersion),
    some: ids => withIds(target.notes(), ids).map(asVersion),
    deleted: target.deletedNotes,
    // What the server has counts as saved here, so after a crash the old file would take it back there.
    held: target.unsavedNotes,
    fromRow: row => fromNoteRow(row, userId),
    toRow: note => toNoteRow(copy.remoteId, note, userId),
    write: (rows, before) => copy.writeEach('notes', rows, before),
    isEdited: isChanged,
    // Both may have it by git. The newer one alone would lose the other side's words.
    likelyBase: (mine, theirs) => ({ ...theirs, body: commonText(theirs.body, mine.body) }),
    baseWithSent: (before, sent, theirs) => ({
      ...before,
      body: withHeard(before.body, sent.body, theirs.body),
    }),
    take: (notes, agreedNotes) => target.applyRemote({ notes, agreedNotes }),
    drop: id => target.applyRemote({ deleteNote: id }),
    sendAgain: note => push({ note }),
  }
}

/** Where nobody knows what two versions were made from, the newer one counts as a whole. */
const newerCounts = <Entry extends Synced>(mine: Entry, theirs: Entry): Entry | undefined =>
  timeOf(mine) > timeOf(theirs) ? theirs : undefined

const withIds = <Entry extends Synced>(
  entries: readonly Entry[],
  ids: Iterable<string>,
): readonly Entry[] => {
  const wanted = new Set(ids)
  return entries.filter(({ id }) => wanted.has(id))
}

/**
 * Whether a note says something else than another version of it, or whose document it is, which servers didn't always know. A
 * note that is read from its file has one more line end.
 */
const isChanged = (note: Note, before: Note): boolean =>
  note.title !== before.title ||
  note.body.trim() !== before.body.trim() ||
  !sameValue(note.cardIds, before.cardIds) ||
  (isAgents(note) && !isAgents(before))
