/** New messages of the team chat: all go to the window, and those the person cares for notify. */
import { cutText } from '../../shared/basics/cutText'
import { plainMessage } from '../../shared/server/plainMessage'
import type { InboxMessage } from '../../shared/server/teamServer'
import { send } from '../app/send'
import { getSettings } from '../app/settings'
import { app, viewingChannels } from '../app/state'
import { hiddenWindow, showWindow } from '../app/window'
import { leaveUnseen, seeChannel } from './chatSeen'
import { isToMe, watchInbox } from './chatWatch'

const LONGEST_NOTICE = 180

/** Whose inbox it is, and what they haven't seen of it, for a window that opens later. */
let person: string | undefined
let unseen: readonly InboxMessage[] = []

const MOST_UNSEEN = 200

export const unseenMessages = (): readonly InboxMessage[] => unseen

/** Watches every channel the person can see, in place of any watch that runs. */
export const startInbox = (me: string | undefined): void => {
  app.stopInbox?.()
  person = me
  app.stopInbox = watchInbox((messages, heardTo) => {
    const others = messages.filter(({ authorId }) => authorId !== me)
    const missed = others.filter(({ channelId }) => !viewingChannels.has(channelId))
    unseen = [...unseen, ...missed].filter(
      (message, at, all) => isToMe(message) || at >= all.length - MOST_UNSEEN,
    )
    for (const { channelId, at } of missed) if (me) leaveUnseen(me, channelId, at)
    for (const message of messages) send('chat:message', message)
    // However much came at once, each conversation gives one notice.
    const news = others.filter(message => message.at > heardTo && wanted(message))
    for (const message of new Map(news.map(each => [each.channelId, each])).values()) notify(message)
  })
}

/** When somebody else may sign in next. */
export const forgetInbox = (): void => {
  person = undefined
  unseen = []
}

/** The window shows a channel now, or none. */
export const viewChannel = (channelId: string | null): void => {
  viewingChannels.clear()
  if (!channelId) return
  viewingChannels.add(channelId)
  unseen = unseen.filter(message => message.channelId !== channelId)
  if (person) seeChannel(person, channelId)
}

const wanted = (message: InboxMessage): boolean => {
  const { teamChat, status } = getSettings()
  if (status === 'dnd' || hiddenWindow) return false
  if (app.win?.focused && viewingChannels.has(message.channelId)) return false
  return teamChat === 'all' || (teamChat === 'mentions' && isToMe(message))
}

const notify = ({ id, teamId, channelId, channelKind, channelName, authorName, body }: InboxMessage): void =>
  app.win?.notify({
    title: channelKind === 'dm' ? authorName : `${authorName} in #${channelName}`,
    body: cutText(plainMessage(body), LONGEST_NOTICE) || 'Shared something',
    silent: false,
    onClick: () => {
      showWindow()
      send('chat:open', { teamId, channelId, messageId: id })
    },
  })
