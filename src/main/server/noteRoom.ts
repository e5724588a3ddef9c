/**
 * The rooms on the team server in which teammates' windows write one note together. What they say there is only
 * passed on; nothing is kept.
 */
import type { NoteCollabMessage } from '../../shared/channels/editor'
import { connect } from './client'

export type NoteRoom = {
  /** Reaches whoever is there now. While the connection is lost that is nobody. */
  readonly send: (message: NoteCollabMessage) => void
  readonly leave: () => void
}

type Listener = {
  readonly onMessage: (message: NoteCollabMessage) => void
  /** The connection was lost for a while, and with it all that was said. */
  readonly onReturn: () => void
}

/** How long a note waits for its room before it is written alone. */
const JOIN_MS = 5000

/** Nothing when the server doesn't let the person in, or not soon. The project is named as the server knows it. */
export const joinNoteRoom = async (
  projectId: string,
  noteId: string,
  { onMessage, onReturn }: Listener,
): Promise<NoteRoom | undefined> => {
  const { db } = await connect()
  const name = `note:${projectId}:${noteId}`
  // The library would give the old one of that name, which can't be joined again.
  const old = db.getChannels().find(({ subTopic }) => subTopic === name)
  if (old) await db.removeChannel(old)
  await db.realtime.setAuth()

  const channel = db.channel(name, { config: { private: true, broadcast: { self: false } } })
  const leave = (): void => void db.removeChannel(channel)
  let isOpen = false
  let wasOpen = false
  const isJoined = await new Promise<boolean>(resolve => {
    const timer = setTimeout(resolve, JOIN_MS, false)
    channel
      .on('broadcast', { event: 'y' }, ({ payload }) => onMessage(payload))
      .subscribe(status => {
        isOpen = status === 'SUBSCRIBED'
        if (!isOpen) return
        if (wasOpen) onReturn()
        wasOpen = true
        clearTimeout(timer)
        resolve(true)
      })
  })
  if (!isJoined) {
    leave()
    return undefined
  }
  return {
    // The library would send it by another way while the room is closed, past what is said later.
    send: message => {
      if (isOpen) void channel.send({ type: 'broadcast', event: 'y', payload: message })
    },
    leave,
  }
}
