/** The rooms that this window's notes are in: at most one for each note of a project. */
import type { NoteCollabMessage } from '../../shared/channels/editor'
import { getProject } from '../app/projects/projects'
import { send } from '../app/send'
import { db, me } from './client'
import { joinNoteRoom, type NoteRoom } from './noteRoom'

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
  const member = await join(place).catch(() => undefined) // As when the server lets nobody in.
  const isWanted = places.get(keyOf(projectId, noteId)) === place
  if (isWanted && member) return member
  if (isWanted) leaveNoteRoom(projectId, noteId)
  else place.room?.leave()
  return undefined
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
      onReturn: () => send('notes:collab-room', projectId, noteId, true),
    }),
    client.from('profiles').select('display_name').eq('id', user.id).maybeSingle(),
  ])
  place.room = room
  return room && { name: profile.data?.display_name || user.email || 'Teammate', userId: user.id }
}

/** Unlike with `leaveNoteRoom`, the window doesn't know of it yet. */
const end = ({ projectId, noteId }: Place): void => {
  leaveNoteRoom(projectId, noteId)
  send('notes:collab-room', projectId, noteId, false)
}

const keyOf = (projectId: string, noteId: string): string => `${projectId}:${noteId}`
