/** The channels of a team's chat. */
import { send } from '../app/send'
import { channelMessages, channels, messagesMentioning, openDm, postMessage } from '../server/chat'
import { unseenMessages, viewChannel } from '../server/chatInbox'
import { unwatchChannel, watchChannel } from '../server/chatWatch'
import { handle } from './channels'

export const registerTeamChat = (): void => {
  handle('chat:channels', channels)
  handle('chat:messages', channelMessages)
  // The window gets the posted message through the `chat:message` event and not as this call's
  // answer. If posting throws, no event is sent.
  handle('chat:send', async (channelId, body, attachments) => {
    const message = await postMessage(channelId, body, attachments)
    // It shows at once, even while nothing comes live.
    if (message) send('chat:message', message)
  })
  handle('chat:dm', openDm)
  handle('chat:mentions', messagesMentioning)
  // Live messages use the same event as the person's own posts, so the window has one way to take
  // them in. `onLive` names the channel, as it carries no message.
  handle('chat:watch', channelId =>
    watchChannel(channelId, {
      onMessage: message => send('chat:message', message),
      onLive: () => send('chat:live', channelId),
    }),
  )
  handle('chat:unwatch', unwatchChannel)
  handle('chat:viewing', viewChannel)
  handle('chat:unseen', unseenMessages)
}
