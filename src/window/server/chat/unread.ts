/** How many messages of the teams' chats the person hasn't seen. A window that opens learns of them from the engine. */
import type { InboxMessage, TeamMessage } from '../../../shared/server/teamServer'
import { api } from '../../app/state/api'
import { windowValue } from '../../app/state/windowMap'

type Unread = { readonly count: number; readonly mentioned: boolean }

type ChannelUnread = Unread & {
  /** Known as soon as the inbox has told of a message there. */
  readonly teamId?: string
}

const NONE: Unread = { count: 0, mentioned: false }

const channels = windowValue<ReadonlyMap<string, ChannelUnread>>(new Map())
let onScreen: string | undefined
/** The messages that were counted: one may come from its channel and from the inbox. */
const counted = new Set<string>()

/** Counts what others wrote that the person hasn't seen; gives what ends it. */
export const trackUnread = (userId: () => string | undefined): (() => void) => {
  let person = userId()
  const ends = [
    api.onChatMessage(message => message.authorId !== userId() && count(message)),
    api.onTeamState(({ userId: signedIn }) => {
      // What one person hasn't read says nothing of the next.
      if (person && signedIn && signedIn !== person) channels.set(new Map())
      person = signedIn ?? person
    }),
  ]
  // One that can't be read now comes as an event.
  void api.chatUnseen().then(
    messages => messages.forEach(count),
    () => undefined,
  )
  return () => ends.forEach(end => end())
}

const count = (message: TeamMessage | InboxMessage): void => {
  const { id, channelId } = message
  const known = channels.get()
  const before = known.get(channelId)
  const isNew = !counted.has(id)
  counted.add(id)
  if (channelId === onScreen || !(isNew || before)) return
  const now: ChannelUnread = {
    ...before,
    count: (before?.count ?? 0) + (isNew ? 1 : 0),
    mentioned: Boolean(before?.mentioned) || ('mentionsMe' in message && message.mentionsMe),
    ...('teamId' in message && { teamId: message.teamId }),
  }
  channels.set(new Map(known).set(channelId, now))
}

/** The channel whose messages the person sees now, if any. */
export const setViewing = (channelId: string | undefined): void => {
  onScreen = channelId
  void api.chatViewing(channelId ?? null)
  const rest = new Map(channels.get())
  if (channelId !== undefined && rest.delete(channelId)) channels.set(rest)
}

type UnreadReaders = {
  readonly count: (channelId: string) => number
  readonly mentioned: (channelId: string) => boolean
  /** All channels of a team together. */
  readonly team: (teamId: string) => Unread
}

export const useUnread = (): UnreadReaders => {
  const now = channels.useValue()
  return {
    count: channelId => now.get(channelId)?.count ?? 0,
    mentioned: channelId => now.get(channelId)?.mentioned ?? false,
    team: teamId =>
      [...now.values()]
        .filter(channel => channel.teamId === teamId)
        .reduce<Unread>(
          (sum, { count, mentioned }) => ({
            count: sum.count + count,
            mentioned: sum.mentioned || mentioned,
          }),
          NONE,
        ),
  }
}
