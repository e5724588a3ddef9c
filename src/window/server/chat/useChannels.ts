import { useEffect, useState } from 'react'
import type { Channel } from '../../../shared/server/teamServer'
import { api } from '../../app/api'
import { useStable } from '../../app/stable'
import { errorText } from '../../ui/format'

type Channels = {
  /** Nothing until they are known. */
  readonly channels: readonly Channel[] | undefined
  /** Reads them again, and answers what there is then. */
  readonly load: () => Promise<readonly Channel[]>
}

/** A team's channels, and those that others open meanwhile. */
export const useChannels = (teamId: string, onError: (error: string) => void): Channels => {
  const [channels, setChannels] = useState<readonly Channel[]>()
  const load = useStable(async (): Promise<readonly Channel[]> => {
    try {
      const found = await api.chatChannels(teamId)
      setChannels(found)
      return found
    } catch (error) {
      onError(errorText(error))
      return channels ?? []
    }
  })
  const hear = useStable((channelId: string) => {
    if (channels && !channels.some(({ id }) => id === channelId)) void load()
  })
  useEffect(() => {
    void load()
    return api.onChatMessage(message => {
      if ('teamId' in message && message.teamId === teamId) hear(message.channelId)
    })
  }, [teamId, load, hear])
  return { channels, load }
}
