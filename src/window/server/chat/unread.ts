/** How many messages of the teams' chats the person hasn't seen. It begins with nothing whenever the window opens. */
import { useSyncExternalStore } from 'react'
import type { InboxMessage, TeamMessage } from '../../../shared/server/teamServer'
import { api } from '../../app/state/api'

type Unread = { readonly count: number; readonly mentioned: boolean }

type ChannelUnread = Unread & {
  /** Known as soon as the inbox has told of a message there. */
  readonly teamId?: string
}

const NONE: Unread = { count: 0, mentioned: false }

let channels: ReadonlyMap<string, ChannelUnread> = new Map()
let onScreen: string | undefined
/** The messages that were counted: one may come from its channel and from the inbox. */
const counted = new Set<string>()
const watchers = new Set<() => void>()

const change = (next: ReadonlyMap<string, ChannelUnread>): void => {
  channels = next
  for (const watcher of watchers) watcher()
}

/** Counts what others write from now on; gives what ends it. */
export const trackUnread = (userId: () => string | undefined): (() => void) => {
  let person = userId()
  const ends = [
    api.onChatMessage(message => message.authorId !== userId() && count(message)),
    api.onTeamState(({ userId: signedIn }) => {
      // What one person hasn't read says nothing of the next.
      if (person && signedIn && signedIn !== person) change(new Map())
      person = signedIn ?? person
    }),
  ]
  return () => ends.forEach(end => end())
}

const count = (message: TeamMessage | InboxMessage): void => {
  const { id, channelId } = message
  const before = channels.get(channelId)
  const isNew = !counted.has(id)
  counted.add(id)
  if (channelId === onScreen || !(isNew || before)) return
  const now: ChannelUnread = {
    ...before,
    count: (before?.count ?? 0) + (isNew ? 1 : 0),
    mentioned: Boolean(before?.mentioned) || ('mentionsMe' in message && message.mentionsMe),
    ...('teamId' in message && { teamId: message.teamId }),
  }
  change(new Map(channels).set(channelId, now))
}

/** The channel whose messages the person sees now, if any. */
export const setViewing = (channelId: string | undefined): void => {
  onScreen = channelId
  void api.chatViewing(channelId ?? null)
  if (channelId === undefined || !channels.has(channelId)) return
  const rest = new Map(channels)
  rest.delete(channelId)
  change(rest)
}

const watch = (watcher: () => void): (() => void) => {
  watchers.add(watcher)
  return () => watchers.delete(watcher)
}

type UnreadReaders = {
  readonly count: (channelId: string) => number
  readonly mentioned: (channelId: string) => boolean
  /** All channels of a team together. */
  readonly team: (teamId: string) => Unread
}

export const useUnread = (): UnreadReaders => {
  const now = useSyncExternalStore(watch, () => channels)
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
