/** The rooms that this window's notes are in: at most one for each note of a project. */
import { withTimeout } from '../../shared/basics/withTimeout'
import type { NoteCollabMessage } from '../../shared/channels/editor'
import { notInTeamText } from '../../shared/server/noServer'
import { getProject } from '../app/projects/projects'
import { send } from '../app/send'
import { app } from '../app/state'
import { db, me } from './client'
import { JOIN_MS, joinNoteRoom, type NoteRoom } from './noteRoom'
import { isIn } from './sharedProjects'

/** The server asks only at the door who may enter, so whoever is inside asks again and again. */
const ASK_AGAIN_MS = 5000

/** A note's room, or what will be one. */
type Place = {
  readonly projectId: string
  readonly noteId: string
  /** The project, as the server knows it. */
  readonly remoteId: string
  room?: NoteRoom | undefined
  askAgain?: NodeJS.Timeout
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
  const place = places.get(key)
  clearInterval(place?.askAgain)
  place?.room?.leave()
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
  if (isWanted(place)) {
    place.room = room
    place.askAgain = setInterval(() => void leaveIfRemoved(place), ASK_AGAIN_MS).unref()
  } else room?.leave()
  return room && { name: profile.data?.display_name || user.email || 'Teammate', userId: user.id }
}

const isWanted = (place: Place): boolean => places.get(keyOf(place.projectId, place.noteId)) === place

/** For when the person isn't in the team any more, or the project isn't shared with it. */
const leaveIfRemoved = async (place: Place): Promise<void> => {
  const share = app.projects.find(({ id }) => id === place.projectId)?.share
  if (share?.remoteId !== place.remoteId) return end(place)
  // Without an answer all stays as it is.
  const mayStay = await isIn(place.remoteId, share.teamId).catch(() => true)
  if (!mayStay && isWanted(place)) end(place, notInTeamText(share.teamName))
}

/** Unlike with `leaveNoteRoom`, the window doesn't know of it yet. */
const end = ({ projectId, noteId }: Place, why?: string): void => {
  leaveNoteRoom(projectId, noteId)
  send('notes:collab-room', projectId, noteId, false, why)
}

const keyOf = (projectId: string, noteId: string): string => `${projectId}:${noteId}`
