import { useEffect, useState } from 'react'
import type { TeamMessage } from '../../../shared/server/teamServer'
import { api } from '../../app/state/api'
import { useStable } from '../../app/state/stable'
import { errorText } from '../../ui/format'

/**
 * The latest messages of a channel, oldest first, and each that comes while it shows. Nothing until they are known. A
 * component shows one channel for as long as it is there.
 */
export const useMessages = (
  channelId: string,
  /** Nothing, once the server answers again. */
  onError: (error: string | undefined) => void,
): readonly TeamMessage[] | undefined => {
  const [messages, setMessages] = useState<readonly TeamMessage[]>([])
  const [isRead, setIsRead] = useState(false)
  const tell = useStable(onError)
  useEffect(() => {
    let isWanted = true
    const add = (...found: readonly TeamMessage[]): void => setMessages(here => merged(here, found))
    const fail = (error: unknown): void => {
      if (isWanted) tell(errorText(error))
    }
    const read = async (): Promise<void> => {
      const found = await api.chatMessages(channelId)
      if (!isWanted) return
      add(...found)
      setIsRead(true)
      tell(undefined)
    }
    const ends = [
      api.onChatMessage(message => message.channelId === channelId && add(message)),
      // Messages may have come while nobody listened.
      api.onChatLive(live => live === channelId && void read().catch(fail)),
    ]
    read().catch(fail)
    api.chatWatch(channelId).catch(fail)
    return () => {
      isWanted = false
      for (const end of ends) end()
      void api.chatUnwatch(channelId)
    }
  }, [channelId, tell])
  return isRead ? messages : undefined
}

/** One message may come by several ways. */
const merged = (here: readonly TeamMessage[], found: readonly TeamMessage[]): readonly TeamMessage[] => {
  const ids = new Set(here.map(({ id }) => id))
  const added = found.filter(({ id }) => !ids.has(id))
  return added.length ? [...here, ...added].toSorted((a, b) => a.at - b.at) : here
}
