/** A team's chat: its channels, what was written in them, and writing there. */
import { randomUUID } from 'node:crypto'
import { withTexts } from '../../shared/basics/shapes'
import { soundText } from '../../shared/basics/soundText'
import type { Channel, ChatAttachment, InboxMessage, TeamMessage } from '../../shared/server/teamServer'
import { db, fail, myId } from './client'
import { loadNames, nameOf } from './names'

/** A row of the table "messages". */
export type MessageRow = {
  readonly id: string
  readonly channel_id: string
  readonly author_id: string
  readonly body: string
  readonly attachments: unknown
  readonly created_at: string
}

/** The people of a direct message, as a row of "channels" brings them along. */
export type Members = readonly { readonly user_id: string }[]

const LATEST = 200
const MOST_MENTIONS = 20

type ChannelRow = Pick<Channel, 'id' | 'kind'> & {
  readonly name: string | null
  readonly project_id: string | null
}

/** Everyone's and the projects', in the order in which they were made, then the person's direct messages. */
export const channels = async (teamId: string): Promise<readonly Channel[]> => {
  const known = await sharedChannels(teamId)
  const shared = known.some(({ kind }) => kind === 'team') ? known : await addEveryones(teamId)
  return [...shared.map(toChannel), ...(await dms(teamId))]
}

const addEveryones = async (teamId: string): Promise<readonly ChannelRow[]> => {
  // Where it fails, a teammate has just made it, or the others are there all the same.
  await (await db()).from('channels').insert({ team_id: teamId, kind: 'team', name: 'Everyone' })
  return sharedChannels(teamId)
}

const sharedChannels = async (teamId: string): Promise<readonly ChannelRow[]> => {
  const { data, error } = await (
    await db()
  )
    .from('channels')
    .select('id, kind, name, project_id')
    .eq('team_id', teamId)
    .neq('kind', 'dm')
    .order('created_at')
  fail(error)
  return data ?? []
}

const toChannel = ({ id, kind, name, project_id: projectId }: ChannelRow): Channel => ({
  id,
  kind,
  name: name ?? '',
  ...(projectId && { projectId }),
})

const dms = async (teamId: string): Promise<readonly Channel[]> => {
  const client = await db()
  const [me, { data, error }] = await Promise.all([
    myId(),
    client
      .from('channels')
      .select('id, channel_members(user_id)')
      .eq('team_id', teamId)
      .eq('kind', 'dm')
      .order('created_at'),
    loadNames(),
  ])
  fail(error)
  const rows: readonly { readonly id: string; readonly channel_members: Members }[] = data ?? []
  return rows.map(({ id, channel_members: members }) => {
    const otherId = otherOf(members, me)
    return { id, kind: 'dm', name: nameOf(otherId), otherId }
  })
}

export const otherOf = (members: Members, me: string | undefined): string =>
  members.find(({ user_id: id }) => id !== me)?.user_id ?? ''

/** The conversation with one member, made when it is first asked for. */
export const openDm = async (teamId: string, userId: string): Promise<string> => {
  const { data, error } = await (await db()).rpc('open_dm', { team: teamId, other: userId })
  fail(error)
  return String(data)
}

/** The latest, oldest first. */
export const channelMessages = async (channelId: string): Promise<readonly TeamMessage[]> => {
  const client = await db()
  const [{ data, error }] = await Promise.all([
    client
      .from('messages')
      .select()
      .eq('channel_id', channelId)
      .order('created_at', { ascending: false })
      .limit(LATEST),
    loadNames(),
  ])
  fail(error)
  return (data ?? []).map(toMessage).toReversed()
}

export const toMessage = (row: MessageRow): TeamMessage => ({
  id: row.id,
  channelId: row.channel_id,
  authorId: row.author_id,
  authorName: nameOf(row.author_id),
  body: row.body,
  attachments: Array.isArray(row.attachments) ? row.attachments.filter(isAttachment) : [],
  at: Date.parse(row.created_at),
})

const isAttachment = withTexts('kind', 'id', 'label')

/** The last message whose fate isn't known: the server may have taken it without being able to say so. */
let unsure: { readonly said: string; readonly id: string } | undefined

const TAKEN = '23505' // As PostgreSQL puts it: the id is there already.

/**
 * Writes as the signed-in person, or as one of their agents. What is tried again is there only once. The answer is the
 * message, unless it was there already.
 */
export const postMessage = async (
  channelId: string,
  body: string,
  attachments: readonly ChatAttachment[] = [],
  asAgent?: { readonly agent: string; readonly project: string },
): Promise<TeamMessage | undefined> => {
  const me = await myId()
  if (!me) throw new Error('Sign in to your team’s account to write here.')
  const reply: readonly ChatAttachment[] = asAgent
    ? [{ kind: 'agent', id: asAgent.agent, label: asAgent.project }]
    : []
  const message = {
    channel_id: channelId,
    author_id: me,
    body: soundText(body),
    attachments: [...attachments, ...reply],
  }
  const said = JSON.stringify(message)
  const id = unsure?.said === said ? unsure.id : randomUUID()
  unsure = { said, id }
  const { data, error } = await (
    await db()
  )
    .from('messages')
    .insert({ id, ...message })
    .select()
    .single<MessageRow>()
  if (error?.code !== TAKEN) fail(error)
  unsure = undefined
  return data ? toMessage(data) : undefined
}

/** The newest messages that link something, such as "ref:card:<id>". */
export const messagesMentioning = async (link: string): Promise<readonly InboxMessage[]> => {
  const me = await myId()
  if (!me) return []
  const sought = link.replaceAll(/[%_\\]/g, String.raw`\$&`)
  const client = await db()
  const [{ data, error }] = await Promise.all([
    client
      .from('messages')
      .select('*, channels(team_id, kind, name)')
      .ilike('body', `%(${sought})%`)
      .order('created_at', { ascending: false })
      .limit(MOST_MENTIONS),
    loadNames(),
  ])
  fail(error)
  const rows: readonly (MessageRow & { readonly channels: ChannelOfMessage })[] = data ?? []
  return rows.map(row => ({
    ...toMessage(row),
    teamId: row.channels.team_id,
    channelKind: row.channels.kind,
    channelName: spokenName(row.channels, 'direct message'),
    mentionsMe: mentions(row.body, me),
  }))
}

type ChannelOfMessage = {
  readonly team_id: string
  readonly kind: Channel['kind']
  readonly name: string | null
}

/** A channel as people say it. */
export const spokenName = (
  { kind, name }: Pick<ChannelOfMessage, 'kind' | 'name'>,
  direct: string,
): string => (kind === 'team' ? 'everyone' : kind === 'dm' ? direct : (name ?? ''))

export const mentions = (body: string, userId: string): boolean => body.includes(mentionOf(userId))

/** Where the link of a mention leads. */
export const mentionOf = (userId: string): string => `mention:user:${userId}`
