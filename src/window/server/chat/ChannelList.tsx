/*
 * Draws the side list of a team chat: channels first, then direct messages, then a menu for
 * writing to a teammate. It holds no state of its own. Which channel is open comes from the
 * parent, clicks go back to it as ids, and each row reads its unread count from a shared hook.
 * Names are passed through `visibleText` before they are drawn, in the rows and in the menu.
 */
import type { ReactNode } from 'react'
import type { Channel, TeamMember } from '../../../shared/server/teamServer'
import { visibleText } from '../../markdown/visibleText'
import { AvatarShape } from '../../ui/signs/AvatarShape'
import { Count } from '../../ui/signs/Count'
import { firstLetter } from '../../ui/signs/firstLetter'
import { MenuItem, MenuLabel } from '../../ui/overlays/Menu'
import { MenuButton } from '../../ui/buttons/MenuButton'
import { channelName } from './channelNames'
import { useUnread } from './unread'
import './ChannelList.css'

type ChannelListProps = {
  readonly channels: readonly Channel[]
  /** The one on screen. */
  readonly currentId: string | undefined
  /** Without the person. */
  readonly teammates: readonly TeamMember[]
  /**
   * Gets the id of a channel that is in the list, whereas `onWrite` gets a person's id, as there
   * may be no conversation with them yet.
   */
  readonly onOpen: (channelId: string) => void
  /** Opens the conversation with one of them. */
  readonly onWrite: (userId: string) => void
  /**
   * Drawn last, inside the same `nav`.
   */
  readonly children?: ReactNode
}

/** Where the person can write to their team. What else has a place beside the messages stands under it. */
export const ChannelList = ({
  channels,
  currentId,
  teammates,
  onOpen,
  onWrite,
  children,
}: ChannelListProps) => {
  // Serves both groups, so a channel and a direct message differ only by what the row makes of
  // their kind.
  const row = (channel: Channel): ReactNode => (
    <ChannelRow key={channel.id} {...{ channel, onOpen }} isCurrent={channel.id === currentId} />
  )
  // The split asks only whether the kind is "dm", so every other kind lands under Channels. Within
  // a group the order is that of `channels`. The menu is left out when there is no teammate to
  // write to.
  return (
    <nav className="channels" aria-label="Channels">
      <h2>Channels</h2>
      {channels.filter(({ kind }) => kind !== 'dm').map(row)}
      <h2>Direct messages</h2>
      {channels.filter(({ kind }) => kind === 'dm').map(row)}
      {teammates.length > 0 && (
        <MenuButton
          kind="quiet"
          icon="plus"
          className="channels-new"
          menu={
            <>
              <MenuLabel>Message…</MenuLabel>
              {teammates.map(({ userId, name }) => (
                <MenuItem key={userId} onClick={() => onWrite(userId)}>
                  {visibleText(name)}
                </MenuItem>
              ))}
            </>
          }
        >
          New message
        </MenuButton>
      )}
      {children}
    </nav>
  )
}

type ChannelRowProps = {
  readonly channel: Channel
  readonly isCurrent: boolean
  readonly onOpen: (channelId: string) => void
}

const ChannelRow = ({ channel, isCurrent, onOpen }: ChannelRowProps) => {
  const unread = useUnread()
  const { id, kind } = channel
  // Cleaned once here, so the avatar's letter and the label come from the same text.
  const name = visibleText(channelName(channel))
  const count = unread.count(id)
  // Left out for direct messages, which go on showing their number. With 3 unread messages and a
  // mention, a channel shows "@" and a direct message shows 3.
  const mentioned = kind !== 'dm' && unread.mentioned(id)
  // The unread look depends on the count alone, so the open channel can have it too. A count of 0
  // draws no badge, and a mention without unread messages shows nothing either.
  return (
    <button
      type="button"
      className={count ? 'channel channel-unread' : 'channel'}
      aria-current={isCurrent ? 'page' : undefined}
      onClick={() => onOpen(id)}
    >
      {kind === 'dm' ? (
        <AvatarShape size={18} letterSize={11}>
          {firstLetter(name)}
        </AvatarShape>
      ) : (
        <span className="channel-mark" aria-hidden="true">
          #
        </span>
      )}
      <span className="clip">{name}</span>
      {count > 0 && (
        <>
          <Count wants="a look">{mentioned ? '@' : count}</Count>
          <span className="spoken">{mentioned ? 'you are mentioned' : 'unread'}</span>
        </>
      )}
    </button>
  )
}
