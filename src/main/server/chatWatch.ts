/** New messages of a team's chat, as they come. */
import type { Timestamp } from '../../shared/basics/timestamp'
import type { Channel, InboxMessage, TeamMessage } from '../../shared/server/teamServer'
import { type Members, type MessageRow, mentionOf, mentions, otherOf, spokenName, toMessage } from './chat'
import { hearTo, seenBy } from './chatSeen'
import { clientId, db, fail, myId } from './client'
import { watchNewRows } from './live'
import { knowNames, nameOf } from './names'

/** Where a message stands. */
type Place = Pick<InboxMessage, 'teamId' | 'channelKind' | 'channelName'>

/** What is known of channels, by their ids. It is read once for each. */
const places = new Map<string, Place>()

/** The messages that the inbox has told of, and when the newest was written. */
const told = new Set<string>()
let newest: Timestamp = 0
/** Nothing is missing before the newest. */
let isWhole = false
/** What came before the app started is told too, as far as the person hasn't seen it. */
let hasBegun = false

const MOST_MISSED = 200

/** With messages that came together, oldest first. The person has been told before of those up to `heardTo`. */
type InboxListener = (messages: readonly InboxMessage[], heardTo: Timestamp) => void

/**
 * Hears of new messages in every channel that the person can see, and of those written while the line was down or the
 * app was closed. To somebody who is new on this computer, what was written before is no news.
 */
export const watchInbox = (onMessages: InboxListener): (() => void) => {
  // What came since the watch before this one is missing.
  isWhole = false
  const tell = async (
    me: string,
    rows: readonly MessageRow[],
    heardTo = 0,
    joined: ReadonlyMap<string, Timestamp> = new Map(),
  ): Promise<void> => {
    const news = rows.filter(({ id }) => !told.has(id))
    for (const { id } of news) told.add(id)
    try {
      const messages: InboxMessage[] = []
      for (const row of news) {
        const message = await inboxMessage(row, me)
        if (message && isMeant(message, joined)) messages.push(message)
      }
      if (messages.length) onMessages(messages, heardTo)
    } catch (error) {
      // The next time that the line is back, they come again.
      for (const { id } of news) told.delete(id)
      isWhole = false
      throw error
    }
    newest = Math.max(newest, ...news.map(writtenAt))
    if (isWhole) hearTo(me, newest)
  }
  const hear = async (row: MessageRow): Promise<void> => {
    const me = await myId()
    if (me) await tell(me, [row])
  }
  const catchUp = async (): Promise<void> => {
    isWhole = false
    const me = await myId()
    if (!me) return
    const seen = seenBy(me)
    const unseen = hasBegun ? {} : (seen?.unseen ?? {})
    const from = seen && Math.min(seen.heardTo, ...Object.values(unseen))
    const rows = await missed(me, from)
    const isNews = (row: MessageRow): boolean =>
      seen !== undefined && writtenAt(row) > Math.min(seen.heardTo, (unseen[row.channel_id] ?? Infinity) - 1)
    const news = rows.filter(isNews).toReversed()
    await tell(me, news, seen?.heardTo, news.length ? await joinedAt(me) : undefined)
    isWhole = true
    hasBegun = true
    hearTo(me, Math.max(newest, ...rows.map(writtenAt)))
  }
  return watchNewRows<MessageRow>({
    name: `inbox:${clientId()}`,
    table: 'messages',
    onRow: row => void hear(row).catch(logMissed),
    onLive: () => void catchUp().catch(logMissed),
  })
}

/** The latest messages, newest first. What was written to the person is among them, however much others talked since. */
const missed = async (me: string, from: Timestamp | undefined): Promise<readonly MessageRow[]> => {
  const client = await db()
  const latest = () =>
    client
      .from('messages')
      .select('*, channels!inner(kind)')
      .order('created_at', { ascending: false })
      .gte('created_at', new Date(from ?? 0).toISOString())
      .limit(from === undefined ? 1 : MOST_MISSED)
  const { data, error } = await latest()
  fail(error)
  const rows: readonly MessageRow[] = data ?? []
  if (rows.length < MOST_MISSED) return rows
  const toThem = await Promise.all([
    latest().like('body', `%${mentionOf(me)}%`),
    latest().eq('channels.kind', 'dm'),
  ])
  for (const { error: reason } of toThem) fail(reason)
  const found: readonly MessageRow[] = toThem.flatMap(answer => answer.data ?? [])
  const all = new Map([...rows, ...found].map(row => [row.id, row]))
  return [...all.values()].toSorted((a, b) => writtenAt(b) - writtenAt(a))
}

/** Whether a message is for the person themselves. */
export const isToMe = ({ channelKind, mentionsMe }: InboxMessage): boolean =>
  mentionsMe || channelKind === 'dm'

/** What a team said before the person was in it is news only if it was said to them. */
const isMeant = (message: InboxMessage, joined: ReadonlyMap<string, Timestamp>): boolean =>
  isToMe(message) || message.at >= (joined.get(message.teamId) ?? 0)

/** When the person joined each of their teams. */
const joinedAt = async (me: string): Promise<ReadonlyMap<string, Timestamp>> => {
  const members = (await db()).from('team_members')
  const { data, error } = await members
    .select('team_id, joined_at')
    .eq('user_id', me)
    .overrideTypes<{ readonly team_id: string; readonly joined_at: string }[], { merge: false }>()
  fail(error)
  return new Map((data ?? []).map(({ team_id: team, joined_at: at }) => [team, Date.parse(at)]))
}

const writtenAt = ({ created_at: at }: MessageRow): Timestamp => Date.parse(at)

const logMissed = (error: unknown): void => console.error('Missed a message of the team chat', error)

/** Nothing for one in a channel that is gone. */
const inboxMessage = async (row: MessageRow, me: string): Promise<InboxMessage | undefined> => {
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
  newest = 0
  isWhole = false
  hasBegun = false
}
