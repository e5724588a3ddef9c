/** New messages of the team chat: all go to the window, and those the person cares for notify. */
import { cutText } from '../../shared/basics/cutText'
import { plainMessage } from '../../shared/server/plainMessage'
import type { InboxMessage } from '../../shared/server/teamServer'
import { send } from '../app/send'
import { getSettings } from '../app/settings'
import { app, viewingChannels } from '../app/state'
import { hiddenWindow, showWindow } from '../app/window'
import { watchInbox } from './chatWatch'

const LONGEST_NOTICE = 180

/** Watches every channel the person can see, in place of any watch that runs. */
export const startInbox = (me: string | undefined): void => {
  app.stopInbox?.()
  app.stopInbox = watchInbox(message => {
    send('chat:message', message)
    if (message.authorId !== me && wanted(message)) notify(message)
  })
}

const wanted = ({ channelId, channelKind, mentionsMe }: InboxMessage): boolean => {
  const { teamChat, status } = getSettings()
  if (status === 'dnd' || hiddenWindow) return false
  if (app.win?.focused && viewingChannels.has(channelId)) return false
  return teamChat === 'all' || (teamChat === 'mentions' && (mentionsMe || channelKind === 'dm'))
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
