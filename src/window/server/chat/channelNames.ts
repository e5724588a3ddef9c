import type { Channel } from '../../../shared/server/teamServer'

/** A channel as people say it. */
export const channelName = ({ kind, name }: Pick<Channel, 'kind' | 'name'>): string =>
  kind === 'team' ? 'everyone' : name

/** What the empty message box of a channel says. */
export const messageTo = (channel: Channel): string =>
  channel.kind === 'dm' ? `Message ${channel.name}` : `Message #${channelName(channel)}`
