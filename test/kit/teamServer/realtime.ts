/**
 * The live part of the server: rows that change, and what people say in rooms. It answers as much of the protocol as
 * the library speaks, and sends what the hosted service would: a change only to those who may read the row, a deletion
 * to everyone but with nothing but the key, and a row over 1 MB without its long columns.
 */
import type { Server } from 'node:http'
import { type RawData, type WebSocket, WebSocketServer } from 'ws'
import type { Database } from './database'
import { type Frame, readBroadcast, readFrame, writeFrame } from './frames'
import { asUser, type User, userOf } from './users'

type Row = Readonly<Record<string, unknown>>

/**
 * One row of `kit.changes`. A null `record` marks a deletion for `publish` and `matches`, which
 * then go by `old_record`.
 */
type Change = {
  readonly id: number
  readonly name: string
  readonly type: 'INSERT' | 'UPDATE' | 'DELETE'
  readonly record: Row | null
  readonly old_record: Row | null
}

/**
 * `event` is a change type or `*`. A wish without a `table` matches nothing, and `filter` is
 * understood only as `column=eq.value`.
 */
type Wish = { readonly event: string; readonly table?: string; readonly filter?: string }

/**
 * One join on one socket, known by socket, topic and `joinRef` together. Only `user` changes
 * later, when the client sends a newer token.
 */
type Channel = {
  readonly socket: WebSocket
  readonly joinRef: string | null
  readonly topic: string
  /** A private room and a public one of the same name are two. */
  readonly isPrivate: boolean
  readonly echoes: boolean
  /**
   * Settled once at the join: a later token replaces `user` but doesn't ask this again.
   */
  readonly maySpeak: boolean
  readonly wishes: readonly (Wish & { readonly id: number })[]
  user: User
}

type JoinPayload = {
  readonly access_token?: string
  readonly config?: {
    readonly private?: boolean
    readonly broadcast?: { readonly self?: boolean }
    readonly postgres_changes?: readonly Wish[]
  }
}

/**
 * Compared with the length of a row's JSON in characters, and also the base of the limit on
 * incoming messages.
 */
const LARGEST_ROW = 1024 * 1024
/**
 * The longest JSON that a column of an oversized row may have and still be sent. Quotes count, so
 * a plain text of 62 characters stays and one of 63 goes.
 */
const KEPT_OF_LARGE = 64

/** Answers what is to be called after each write. */
export const serveRealtime = (server: Server, database: Database, secret: Uint8Array): (() => void) => {
  const channels = new Set<Channel>()
  const sockets = new WebSocketServer({ noServer: true, maxPayload: 10 * LARGEST_ROW })
  // Counts wishes over all sockets, so no two channels share an id.
  let lastId = 0

  const hear = async (socket: WebSocket, data: RawData, isBinary: boolean): Promise<void> => {
    if (isBinary) return relay(socket, data as Buffer)
    const frame = readFrame((data as Buffer).toString())
    // The reply repeats the frame's own references, by which the client knows what was answered.
    const answer = (status: 'ok' | 'error', response: object): void =>
      socket.send(writeFrame({ ...frame, event: 'phx_reply', payload: { status, response } }))
    // `joinRef` counts too: a late leave for an earlier join of a topic must not remove the newer
    // one.
    const here = [...channels].find(
      ({ socket: its, topic, joinRef }) =>
        its === socket && topic === frame.topic && joinRef === frame.joinRef,
    )
    if (frame.event === 'phx_join') return join(socket, frame, answer)
    if (frame.event === 'access_token' && here) {
      const { access_token: token } = frame.payload as JoinPayload
      // A token that fails verification throws here, so the channel keeps its former user and the
      // error is logged by the socket's queue.
      here.user = await userOf(token, secret)
      return
    }
    if (frame.event === 'phx_leave' && here) channels.delete(here)
    // Anything not handled above is simply acknowledged, as is leaving a channel that isn't there.
    answer('ok', {})
  }

  // Checks the token, then the right to hear, then the right to speak. The first two refuse the
  // join and leave no channel behind; the last only makes the channel a silent one.
  const join = async (
    socket: WebSocket,
    { joinRef, topic, payload }: Frame,
    answer: (status: 'ok' | 'error', response: object) => void,
  ): Promise<void> => {
    const { access_token: token, config = {} } = payload as JoinPayload
    const isPrivate = config.private === true
    const name = topic.replace('realtime:', '')
    let user: User
    try {
      user = await userOf(token, secret)
    } catch {
      return answer('error', { reason: 'InvalidJWTToken: the token is invalid or has expired' })
    }
    if (isPrivate && !(await mayEnter(database, user, name, 'hear'))) {
      const reason = `Unauthorized: You do not have permissions to read from this Channel topic: ${name}`
      return answer('error', { reason })
    }
    const maySpeak = !isPrivate || (await mayEnter(database, user, name, 'speak'))
    const wishes = (config.postgres_changes ?? []).map(wish => ({ ...wish, id: (lastId += 1) }))
    const echoes = config.broadcast?.self === true
    // Nothing is awaited between this and the reply, so no change can reach the client before it
    // knows the ids of its wishes.
    channels.add({ socket, joinRef, topic, isPrivate, echoes, maySpeak, wishes, user })
    answer('ok', { postgres_changes: wishes })
    if (!wishes.length) return
    const live = {
      channel: name,
      extension: 'postgres_changes',
      status: 'ok',
      message: 'Subscribed to PostgreSQL',
    }
    socket.send(writeFrame({ joinRef, ref: null, topic, event: 'system', payload: live }))
  }

  const relay = (socket: WebSocket, bytes: Buffer): void => {
    const { topic, joinRef, relayed } = readBroadcast(bytes)
    const from = [...channels].find(
      channel => channel.socket === socket && channel.topic === topic && channel.joinRef === joinRef,
    )
    // Words from a socket that hasn't joined, or may not speak, are dropped without a reply.
    if (!from?.maySpeak) return
    for (const to of channels) {
      const same = to.topic === topic && to.isPrivate === from.isPrivate
      if (same && (to !== from || from.echoes)) to.socket.send(relayed)
    }
  }

  const publish = async (): Promise<void> => {
    // Reading and emptying are one statement, so a change is taken only once. The outer select is
    // there for the order, which `returning` doesn't promise.
    const { rows } = await database.sql.query<Change>(
      'with taken as (delete from kit.changes returning *) select * from taken order by id',
    )
    for (const change of rows) {
      const { columns, keys } = await shapeOf(database, change.name)
      const data = message(change, columns, keys)
      // Each user is asked about once per change, however many channels they have. Everyone signed
      // out shares the empty id, and so one answer.
      const seen = new Map<string, boolean>()
      for (const channel of channels) {
        // A channel gets one message per change, with the ids of all its wishes that match.
        const ids = channel.wishes.filter(wish => matches(wish, change, data)).map(({ id }) => id)
        if (!ids.length) continue
        const { user } = channel
        if (change.record && !seen.has(user.id)) {
          seen.set(user.id, await maySee(database, user, change.name, change.record, keys))
        }
        if (change.record && !seen.get(user.id)) continue
        const { joinRef, topic } = channel
        channel.socket.send(
          writeFrame({ joinRef, ref: null, topic, event: 'postgres_changes', payload: { ids, data } }),
        )
      }
    }
  }

  server.on('upgrade', (request, stream, head) => {
    sockets.handleUpgrade(request, stream, head, socket => {
      // What comes after a join waits until that is settled.
      let last = Promise.resolve()
      socket.on('message', (data, isBinary) => {
        // The catch keeps the queue going: without it, one failed message would leave every later
        // one on this socket unheard.
        last = last.then(() => hear(socket, data, isBinary)).catch(error => console.error(error))
      })
      socket.on('error', error => console.error(error))
      socket.on('close', () => {
        for (const channel of channels) if (channel.socket === socket) channels.delete(channel)
      })
    })
  })
  // Returns at once, so the caller's response doesn't wait for the sending; failures are only
  // logged.
  return () => void database.alone(publish).catch(error => console.error(error))
}

/** Asks the policies on the table that stands for what is said in rooms. */
const mayEnter = (database: Database, user: User, topic: string, as: 'hear' | 'speak'): Promise<boolean> =>
  database.alone(() =>
    asUser(database, user, async (sql, become) => {
      // The setting lasts until the transaction ends, which `asUser` rolls back together with the
      // trial rows below.
      await sql.query("select set_config('realtime.topic', $1, true)", [topic])
      const say = "insert into realtime.messages (topic, extension) values ($1, 'broadcast')"
      // To test speaking, the user's role does the insert, and a refusal means no. To test
      // hearing, the row goes in before the role changes, and what counts is whether the user can
      // then see it.
      if (as === 'speak') {
        await become()
        return sql.query(say, [topic]).then(
          () => true,
          () => false,
        )
      }
      await sql.query(say, [topic])
      await become()
      const { rows } = await sql.query('select from realtime.messages')
      return rows.length > 0
    }),
  )

/**
 * Looks the row up by its key in the real table under the user's role. A row that has since been
 * deleted counts as unseen. Unlike `mayEnter` it doesn't call `database.alone`, because `publish`
 * already runs inside it.
 */
const maySee = (
  database: Database,
  user: User,
  table: string,
  record: Row,
  keys: readonly string[],
): Promise<boolean> =>
  asUser(database, user, async (sql, become) => {
    await become()
    const { rows } = await sql.query(
      `select from jsonb_populate_record(null::public."${table}", $1) join public."${table}" seen using (${keys.join()})`,
      [JSON.stringify(record)],
    )
    return rows.length > 0
  })

type Column = { readonly name: string; readonly type: string }
type Shape = { readonly columns: readonly Column[]; readonly keys: readonly string[] }

/**
 * Kept by table name as long as the process runs, so a table altered after its first change still
 * has its old shape here.
 */
const shapes = new Map<string, Shape>()

/**
 * The columns come from the catalogue joined to the primary key's index, so a table without a
 * primary key yields no columns and no keys.
 */
const shapeOf = async ({ sql }: Database, table: string): Promise<Shape> => {
  const known = shapes.get(table)
  if (known) return known
  const { rows } = await sql.query<Column & { readonly key: boolean }>(
    `select attname as name, typname as type, attnum = any (indkey) as key
     from pg_attribute join pg_type on pg_type.oid = atttypid join pg_index on indrelid = attrelid and indisprimary
     where attrelid = $1::regclass and attnum > 0 and not attisdropped order by attnum`,
    [`public.${table}`],
  )
  const shape = {
    columns: rows.map(({ name, type }) => ({ name, type })),
    keys: rows.filter(({ key }) => key).map(({ name }) => name),
  }
  shapes.set(table, shape)
  return shape
}

/**
 * An oversized row keeps only its short columns and carries an error. Of the old row only the key
 * columns are passed on, whatever else was recorded.
 */
const message = (change: Change, columns: readonly Column[], keys: readonly string[]) => {
  const { name, type, record, old_record: old } = change
  const large = record !== null && JSON.stringify(record).length > LARGEST_ROW
  const short = ([, value]: [string, unknown]): boolean =>
    (JSON.stringify(value) ?? '').length <= KEPT_OF_LARGE
  return {
    schema: 'public',
    table: name,
    commit_timestamp: new Date().toISOString(),
    type,
    columns,
    ...(record && { record: large ? Object.fromEntries(Object.entries(record).filter(short)) : record }),
    ...(old && { old_record: Object.fromEntries(keys.map(key => [key, old[key]])) }),
    errors: large ? ['Error 413: Payload Too Large'] : null,
  }
}

/**
 * Deletions are filtered on the `old_record` of the outgoing message, which holds just the key, so
 * a filter on another column finds no value there.
 */
const matches = (
  { event, table, filter }: Wish,
  { name, type, record }: Change,
  { old_record: key }: { readonly old_record?: Row },
): boolean => {
  if (table !== name || (event !== '*' && event !== type)) return false
  if (!filter) return true
  // `team_id=eq.7` becomes `team_id` and `7`. The row's value is compared as text, so the number 7
  // matches.
  const [column = '', value] = filter.split('=eq.')
  return String((record ?? key)?.[column]) === value
}
