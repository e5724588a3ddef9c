/** Cards, notes and sprints as the team server keeps them. What comes from there is checked as their files are. */
import { isRecord, isText } from '../../shared/basics/shapes'
import { soundText } from '../../shared/basics/soundText'
import type { Timestamp } from '../../shared/basics/timestamp'
import type { BoardCard } from '../../shared/board/board'
import { personCalled } from '../../shared/board/people'
import type { Note } from '../../shared/documents/notes'
import type { Sprint } from '../../shared/planning/sprints'
import { skipSeenBy } from '../../shared/planning/run/skipped'
import { CARD_EXTRAS } from '../../shared/server/teamCards'
import { boardFile } from '../files/project/boardFile'
import { toSource } from '../files/project/noteFiles'
import { sprintList } from '../files/project/sprintsFile'
import { clientId } from './client'
import { nameOnCards } from './names'

/** A card, note or sprint. */
export type Synced = { readonly id: string; readonly createdAt: Timestamp; readonly updatedAt?: Timestamp }

/** In whole milliseconds, as the server keeps it. */
export const timeOf = ({ updatedAt, createdAt }: Synced): Timestamp => Math.floor(updatedAt ?? createdAt)

export type SyncedRow = {
  readonly project_id: string
  readonly id: string
  readonly updated_at: string
  readonly updated_by: string | null
  /** The installation that wrote it. */
  readonly client_id: string | null
}

export type CardRow = SyncedRow & {
  readonly title: string
  readonly description: string | null
  readonly column_name: string
  readonly sort_order: number | null
  readonly assignee: string | null
  readonly task_id: string | null
  readonly note_ids: readonly string[] | null
  readonly extra: Readonly<Record<string, unknown>> | null
  readonly created_by: string | null
  readonly created_at: string
}

export type NoteRow = SyncedRow & {
  readonly title: string
  readonly body: string | null
  readonly card_ids: readonly string[] | null
  /** Left out, it stays as the server has it. */
  readonly extra?: Readonly<Record<string, unknown>> | null
}

export type SprintRow = SyncedRow & { readonly data: unknown }

/** An id may become a file's name on a teammate's computer. */
export const isSoundId = (id: unknown): id is string => isText(id) && /^[^/\\\p{Cc}\p{Cs}]+$/u.test(id)

export const toCardRow = (remoteId: string, card: BoardCard, userId: string): CardRow => ({
  ...written(remoteId, card, userId),
  title: card.title,
  description: card.description,
  column_name: card.column,
  sort_order: card.order,
  assignee: card.assignee ?? null,
  task_id: card.taskId ?? null,
  note_ids: card.noteIds,
  extra: cardExtra(card),
  created_by: card.createdBy ?? null,
  created_at: isoTime(card.createdAt),
})

/** The fields without a column of their own, as far as the card has them. */
const cardExtra = (card: BoardCard): Readonly<Record<string, unknown>> =>
  Object.fromEntries(CARD_EXTRAS.flatMap(field => (card[field] === undefined ? [] : [[field, card[field]]])))

/** "me" is whoever wrote the row. Here that is a name, and the reader's own name is "me". */
export const fromCardRow = (row: CardRow, userId: string): BoardCard | undefined => {
  const extra = isRecord(row.extra) ? row.extra : {}
  const { updated_by: writer, project_id: remoteId } = row
  const myName = nameOnCards(remoteId, userId)
  const seenHere = <Value>(person: Value): Value | string => {
    if (person === 'me' && writer && writer !== userId)
      return personCalled(nameOnCards(remoteId, writer) ?? 'Teammate')
    return myName !== undefined && person === personCalled(myName) ? 'me' : person
  }
  return boardFile.toRecord({
    ...Object.fromEntries(CARD_EXTRAS.flatMap(field => (field in extra ? [[field, extra[field]]] : []))),
    ...(isText(extra.blocked) && { blocked: skipSeenBy(extra.blocked, seenHere) }),
    ...('owner' in extra && { owner: seenHere(extra.owner) }),
    ...(extra.reviewer === 'me' && { reviewer: seenHere('me') }),
    ...(isRecord(extra.review) &&
      extra.review.by === 'me' && { review: { ...extra.review, by: seenHere('me') } }),
    ...(isRecord(extra.report) && { report: { ...extra.report, at: seenHere(extra.report.at) } }),
    id: row.id,
    title: row.title,
    description: row.description ?? '',
    column: row.column_name,
    order: row.sort_order ?? 0,
    ...(row.assignee && { assignee: seenHere(row.assignee) }),
    ...(row.task_id && { taskId: row.task_id }),
    noteIds: row.note_ids ?? [],
    createdBy: seenHere(row.created_by || 'me'),
    createdAt: Date.parse(row.created_at),
    updatedAt: Date.parse(row.updated_at),
  })
}

export const toNoteRow = (remoteId: string, note: Note, userId: string): NoteRow => ({
  ...written(remoteId, note, userId),
  title: note.title,
  body: note.body,
  card_ids: note.cardIds,
  ...(isAgents(note) && { extra: noteExtra(note) }),
})

/** Whether a note is a document, or an agent's for its team. Reports of earlier versions are neither. */
export const isAgents = ({ kind, team }: Note): boolean => kind === 'document' || team === true

const noteExtra = ({ kind, ownerId, source, team, createdBy }: Note): NoteRow['extra'] =>
  // The person who has it written is no part of it: "me" is somebody else there.
  ({ kind, ownerId, source, team, ...(createdBy !== 'me' && { createdBy }) })

export const fromNoteRow = (row: NoteRow, userId: string): Note => {
  const updatedAt = Date.parse(row.updated_at) || 0
  const { updated_by: by } = row
  return {
    id: row.id,
    title: row.title,
    body: row.body ?? '',
    cardIds: (row.card_ids ?? []).filter(isText),
    createdAt: updatedAt,
    updatedAt,
    updatedBy: by && by !== userId ? `teammate:${by}` : 'me',
    visibility: 'project',
    ...fromNoteExtra(row.extra),
  }
}

const fromNoteExtra = (extra: unknown): Partial<Note> => {
  if (!isRecord(extra)) return {}
  const { kind, ownerId, team, createdBy } = extra
  const source = toSource(extra.source)
  return {
    ...(kind === 'document' && { kind }),
    ...(isText(ownerId) && { ownerId }),
    ...(source && { source }),
    ...(team === true && { team }),
    ...(isText(createdBy) && { createdBy }),
  }
}

export const toSprintRow = (remoteId: string, sprint: Sprint, userId: string): SprintRow => ({
  ...written(remoteId, sprint, userId),
  data: sprint,
})

export const fromSprintRow = ({ id, data, updated_at: at }: SprintRow): Sprint | undefined =>
  isRecord(data) ? sprintList.toRecord({ ...data, id, updatedAt: Date.parse(at) || 0 }) : undefined

const written = (remoteId: string, entry: Synced, userId: string): SyncedRow => ({
  project_id: remoteId,
  id: entry.id,
  updated_at: isoTime(timeOf(entry)),
  updated_by: userId,
  client_id: clientId(),
})

const LATEST = Date.parse('9999-12-31')

/** Later years have a form that the database doesn't read, and one row that it refuses fails all that go with it. */
export const isoTime = (at: Timestamp): string => new Date(Math.min(Math.max(at, 0), LATEST)).toISOString()

/** The row without what the database refuses in a text. */
export const storable = <Row extends SyncedRow>(row: Row): Row =>
  JSON.parse(JSON.stringify(row), (_, value: unknown) => (isText(value) ? soundText(value) : value))
