/** New messages of a team's chat, as they come. */
import type { Channel, InboxMessage, TeamMessage } from '../../shared/server/teamServer'
import { type Members, type MessageRow, mentions, otherOf, spokenName, toMessage } from './chat'
import { clientId, db, fail, myId } from './client'
import { watchNewRows } from './live'
import { knowNames, nameOf } from './names'

/** Where a message stands. */
type Place = Pick<InboxMessage, 'teamId' | 'channelKind' | 'channelName'>

/** What is known of channels, by their ids. It is read once for each. */
const places = new Map<string, Place>()

/** The messages that the inbox has told of, and when the newest was written, as the server puts it. */
const told = new Set<string>()
let newest: string | undefined

const MOST_MISSED = 200

/** Hears of new messages in every channel that the person can see, and of those written while the line was down. */
export const watchInbox = (onMessage: (message: InboxMessage) => void): (() => void) => {
  const tell = async (row: MessageRow): Promise<void> => {
    if (told.has(row.id)) return
    told.add(row.id)
    newest = row.created_at
    const message = await inboxMessage(row)
    if (message) onMessage(message)
  }
  const catchUp = async (): Promise<void> => {
    const messages = (await db()).from('messages')
    const latest = messages.select().order('created_at', { ascending: false })
    const { data, error } = await (newest
      ? latest.gte('created_at', newest).limit(MOST_MISSED)
      : latest.limit(1))
    fail(error)
    const rows: readonly MessageRow[] = data ?? []
    if (newest) for (const row of rows.toReversed()) await tell(row)
    else newest = rows[0]?.created_at ?? LONG_AGO
  }
  return watchNewRows<MessageRow>({
    name: `inbox:${clientId()}`,
    table: 'messages',
    onRow: row => void tell(row).catch(logMissed),
    onLive: () => void catchUp().catch(logMissed),
  })
}

const LONG_AGO = new Date(0).toISOString()

const logMissed = (error: unknown): void => console.error('Missed a message of the team chat', error)

const inboxMessage = async (row: MessageRow): Promise<InboxMessage | undefined> => {
  const me = await myId()
  if (!me) return undefined
  await nameAuthor(row)
  const place = places.get(row.channel_id) ?? (await readPlace(row.channel_id, me))
  if (!place) return undefined
  return { ...toMessage(row), ...place, mentionsMe: row.author_id !== me && mentions(row.body, me) }
}

const nameAuthor = ({ author_id: author }: MessageRow): Promise<void> => knowNames([author])

type PlaceRow = {
  readonly team_id: string
  readonly kind: Channel['kind']
  readonly name: string | null
  readonly channel_members: Members
}

const readPlace = async (channelId: string, me: string): Promise<Place | undefined> => {
  const { data } = await (
    await db()
  )
    .from('channels')
    .select('team_id, kind, name, channel_members(user_id)')
    .eq('id', channelId)
    .maybeSingle<PlaceRow>()
  if (!data) return undefined
  const place = {
    teamId: data.team_id,
    channelKind: data.kind,
    channelName: spokenName(data, nameOf(otherOf(data.channel_members, me))),
  }
  places.set(channelId, place)
  return place
}

/** What ends the watch over each channel that the window shows, by the channel's id. */
const watches = new Map<string, () => void>()

type ChannelWatch = {
  readonly onMessage: (message: TeamMessage) => void
  /** Every message comes from now on. Those before it have to be read. */
  readonly onLive: () => void
}

/** Hears of one channel's new messages. A second watch of the same changes nothing. */
export const watchChannel = (channelId: string, { onMessage, onLive }: ChannelWatch): void => {
  if (watches.has(channelId)) return
  const stop = watchNewRows<MessageRow>({
    name: `chat:${channelId}`,
    table: 'messages',
    filter: `channel_id=eq.${channelId}`,
    onLive,
    onRow: row => void nameAuthor(row).then(() => onMessage(toMessage(row)), logMissed),
  })
  watches.set(channelId, stop)
}

export const unwatchChannel = (channelId: string): void => {
  watches.get(channelId)?.()
  watches.delete(channelId)
}

/** When somebody else may sign in next. */
export const forgetChat = (): void => {
  for (const channelId of watches.keys()) unwatchChannel(channelId)
  places.clear()
  told.clear()
  newest = undefined
}
