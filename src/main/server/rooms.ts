/** Private rooms on the team server: whoever may enter one hears what the others in it say. */
import type { RealtimeChannel } from '@supabase/supabase-js'
import { db } from './client'
import { liveClient } from './live'

type Visit = {
  /** Takes what others say, by the name under which they say it. */
  readonly hear: Readonly<Record<string, (said: object) => void>>
  /** One is in. It happens again after the connection was lost, and what was said meanwhile is missing. */
  readonly onLive?: () => void
  /** The connection is lost. */
  readonly onLoss?: () => void
}

export type Room = {
  /** Nobody hears what is said before one is in. */
  readonly say: (name: string, said: object) => void
  readonly leave: () => void
}

/** What leaves each room that one is in, by the room's name. */
const inside = new Map<string, () => void>()
/** What is left but not closed yet. The next visit waits for it. */
const leaving = new Map<string, Promise<unknown>>()

/** Enters a room until it is left, or entered again. */
export const enterRoom = (name: string, { hear, onLive, onLoss }: Visit): Room => {
  inside.get(name)?.()
  let channel: RealtimeChannel | undefined
  let hasLeft = false

  const enter = async (): Promise<void> => {
    await leaving.get(name)
    const client = await liveClient()
    if (!client || hasLeft) return
    channel = client.channel(name, { config: { private: true, broadcast: { self: false } } })
    for (const [event, take] of Object.entries(hear)) {
      channel.on('broadcast', { event }, ({ payload }) => {
        if (!hasLeft) take(payload)
      })
    }
    channel.subscribe(status => {
      if (!hasLeft) (status === 'SUBSCRIBED' ? onLive : onLoss)?.()
    })
  }
  const entered = enter().catch((error: unknown) => console.error(`Couldn't enter the room ${name}`, error))

  const leave = (): void => {
    if (hasLeft) return
    hasLeft = true
    if (inside.get(name) === leave) inside.delete(name)
    const exit = entered.then(async () => channel && (await db()).removeChannel(channel))
    leaving.set(name, exit)
    void exit.then(() => leaving.get(name) === exit && leaving.delete(name))
  }
  inside.set(name, leave)
  return {
    say: (event, payload) => {
      // The library would send it by another way while the room is closed, past what is said later.
      const isOpen = channel?.state === 'joined' && channel.socket.isConnected()
      if (isOpen && !hasLeft) void channel?.send({ type: 'broadcast', event, payload })
    },
    leave,
  }
}
