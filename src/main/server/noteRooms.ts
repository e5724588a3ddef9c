/** The rooms that this window's notes are in: at most one for each note of a project. */
import { withTimeout } from '../../shared/basics/withTimeout'
import type { NoteCollabMessage } from '../../shared/channels/editor'
import { getProject } from '../app/projects/projects'
import { send } from '../app/send'
import { db, me } from './client'
import { JOIN_MS, joinNoteRoom, type NoteRoom } from './noteRoom'

/** A note's room, or what will be one. */
type Place = {
  readonly projectId: string
  readonly noteId: string
  /** The project, as the server knows it. */
  readonly remoteId: string
  room?: NoteRoom | undefined
}

type Member = { readonly name: string; readonly userId: string }

const places = new Map<string, Place>()

/** Gives how the others see the person once they are there. Nothing when the note can only be written alone. */
export const enterNoteRoom = async (projectId: string, noteId: string): Promise<Member | undefined> => {
  leaveNoteRoom(projectId, noteId)
  const { share } = getProject(projectId)
  if (!share) return undefined
  const place: Place = { projectId, noteId, remoteId: share.remoteId }
  places.set(keyOf(projectId, noteId), place)
  const member = await withTimeout(join(place), JOIN_MS)
  if (!isWanted(place)) return undefined
  if (!member) leaveNoteRoom(projectId, noteId)
  return member
}

export const sayInNoteRoom = (projectId: string, noteId: string, message: NoteCollabMessage): void => {
  const place = places.get(keyOf(projectId, noteId))
  if (!place) return
  if (getProject(projectId).share?.remoteId === place.remoteId) place.room?.send(message)
  else end(place)
}

export const leaveNoteRoom = (projectId: string, noteId: string): void => {
  const key = keyOf(projectId, noteId)
  places.get(key)?.room?.leave()
  places.delete(key)
}

/** For when the person signs out. */
export const endNoteRooms = (): void => {
  for (const place of places.values()) end(place)
}

const join = async (place: Place): Promise<Member | undefined> => {
  const { projectId, noteId, remoteId } = place
  const user = await me()
  if (!user) return undefined
  const client = await db()
  const [room, profile] = await Promise.all([
    joinNoteRoom(remoteId, noteId, {
      onMessage: message => send('notes:collab-msg', projectId, noteId, message),
      onChange: isThere => send('notes:collab-room', projectId, noteId, isThere),
    }),
    client.from('profiles').select('display_name').eq('id', user.id).maybeSingle(),
  ])
  if (isWanted(place)) place.room = room
  else room?.leave()
  return room && { name: profile.data?.display_name || user.email || 'Teammate', userId: user.id }
}

const isWanted = (place: Place): boolean => places.get(keyOf(place.projectId, place.noteId)) === place

/** Unlike with `leaveNoteRoom`, the window doesn't know of it yet. */
const end = ({ projectId, noteId }: Place): void => {
  leaveNoteRoom(projectId, noteId)
  send('notes:collab-room', projectId, noteId, false)
}

const keyOf = (projectId: string, noteId: string): string => `${projectId}:${noteId}`
