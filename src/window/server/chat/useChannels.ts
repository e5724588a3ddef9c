import { useEffect, useState } from 'react'
import type { Channel, TeamMember } from '../../../shared/server/teamServer'
import { api } from '../../app/state/api'
import { useStable } from '../../app/state/stable'
import { errorText } from '../../ui/format'

type Channels = {
  /** Nothing until they are known. */
  readonly channels: readonly Channel[] | undefined
  /** Whoever is in the team, the person included. */
  readonly members: readonly TeamMember[]
  /** Reads both again. */
  readonly load: () => Promise<void>
}

/** Where a team talks, and who is in it. Both follow what others change. */
export const useChannels = (teamId: string, onError: (error: string) => void): Channels => {
  const [channels, setChannels] = useState<readonly Channel[]>()
  const [members, setMembers] = useState<readonly TeamMember[]>([])
  const load = useStable(async (): Promise<void> => {
    const [found, team] = await Promise.all([
      api.chatChannels(teamId).catch((error: unknown) => onError(errorText(error))),
      api.teamMembers(teamId).catch(() => undefined), // Those known stay.
    ])
    // Both at once, or what stands under them would move twice.
    if (found) setChannels(found)
    if (team) setMembers(team)
  })
  const hear = useStable((channelId: string) => {
    if (channels && !channels.some(({ id }) => id === channelId)) void load()
  })
  useEffect(() => {
    void load()
    const ends = [
      api.onChatMessage(message => {
        if ('teamId' in message && message.teamId === teamId) hear(message.channelId)
      }),
      // Somebody joined, or the server is back.
      api.onTeamState(({ signedIn }) => signedIn && void load()),
    ]
    return () => ends.forEach(end => end())
  }, [teamId, load, hear])
  return { channels, members, load }
}
