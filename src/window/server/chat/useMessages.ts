import { useEffect, useState } from 'react'
import type { TeamMessage } from '../../../shared/server/teamServer'
import { api } from '../../app/api'
import { useStable } from '../../app/stable'
import { errorText } from '../../ui/format'

type Known = { readonly channelId: string; readonly messages: readonly TeamMessage[] }

/** The latest messages of a channel, oldest first, and each that comes while it shows. Nothing until they are known. */
export const useMessages = (
  channelId: string,
  onError: (error: string | undefined) => void,
): readonly TeamMessage[] | undefined => {
  const [known, setKnown] = useState<Known>()
  const tell = useStable((error: unknown) => onError(error === undefined ? undefined : errorText(error)))
  useEffect(() => {
    let isWanted = true
    /** A message may come by several ways. */
    const add = (found: readonly TeamMessage[], isRead: boolean): void =>
      setKnown(before => {
        const here = before?.channelId === channelId ? before.messages : undefined
        // What comes before the first reading is in that reading too.
        if (!here && !isRead) return before
        return { channelId, messages: merged(here ?? [], found) }
      })
    const read = (): void =>
      void api.chatMessages(channelId).then(
        found => {
          if (!isWanted) return
          add(found, true)
          tell(undefined) // The server answers again.
        },
        (error: unknown) => isWanted && tell(error),
      )
    const ends = [
      api.onChatMessage(message => message.channelId === channelId && add([message], false)),
      // Messages may have come while nobody listened.
      api.onChatLive(live => live === channelId && read()),
    ]
    read()
    api.chatWatch(channelId).catch(tell)
    return () => {
      isWanted = false
      for (const end of ends) end()
      void api.chatUnwatch(channelId)
    }
  }, [channelId, tell])
  return known && known.channelId === channelId ? known.messages : undefined
}

const merged = (here: readonly TeamMessage[], found: readonly TeamMessage[]): readonly TeamMessage[] => {
  const ids = new Set(here.map(({ id }) => id))
  const added = found.filter(({ id }) => !ids.has(id))
  return added.length ? [...here, ...added].toSorted((a, b) => a.at - b.at) : here
}
