/**
 * The rooms on the team server in which teammates' windows write one note together. What they say there is only
 * passed on; nothing is kept.
 */
import type { NoteCollabMessage } from '../../shared/channels/editor'
import { enterRoom } from './rooms'

export type NoteRoom = {
  /** Reaches whoever is there now. While the connection is lost that is nobody. */
  readonly send: (message: NoteCollabMessage) => void
  readonly leave: () => void
}

type Listener = {
  readonly onMessage: (message: NoteCollabMessage) => void
  /** The connection is lost, or there again without what was said meanwhile. */
  readonly onChange: (isThere: boolean) => void
}

/** How long the way into a room may take. The note is written alone meanwhile. */
export const JOIN_MS = 15_000

/** Nothing when the server doesn't let the person in, or not soon. The project is named as the server knows it. */
export const joinNoteRoom = (
  projectId: string,
  noteId: string,
  { onMessage, onChange }: Listener,
): Promise<NoteRoom | undefined> =>
  new Promise(resolve => {
    let wasOpen = false
    const room = enterRoom(`note:${projectId}:${noteId}`, {
      hear: { y: message => onMessage(message as NoteCollabMessage) },
      onLive: () => {
        if (wasOpen) return onChange(true)
        wasOpen = true
        clearTimeout(timer)
        resolve({ send: message => room.say('y', message), leave: room.leave })
      },
      onLoss: () => {
        if (wasOpen) onChange(false)
      },
    })
    const timer = setTimeout(() => {
      room.leave()
      resolve(undefined)
    }, JOIN_MS)
  })
