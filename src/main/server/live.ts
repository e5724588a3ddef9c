/** What changes on the team server, as it does. */
import type { RealtimeChannel, SupabaseClient } from '@supabase/supabase-js'
import { db } from './client'

type Watch = {
  /** Of the connection's channel; each watch makes its own name from it. */
  readonly name: string
  readonly table: string
  /** As in "channel_id=eq.5". Without one, every row counts that the person may read. */
  readonly filter?: string
}

type RowWatch<Row> = Watch & {
  readonly onRow: (row: Row) => void
  /** From now on each row comes. It happens again after the connection was lost, and rows may be missing before it. */
  readonly onLive?: () => void
}

/** Hears of each new row of a table, until it is called off. */
export const watchNewRows = <Row extends object>(watch: RowWatch<Row>): (() => void) =>
  listen('INSERT', watch)

/** Calls back when any row of a table is written or deleted, and when that may have happened unheard. */
export const watchTable = (watch: Watch, onChange: () => void): (() => void) =>
  listen('*', { ...watch, onRow: onChange, onLive: onChange })

/** The connection, with its live part signed in too; nothing while nobody is. */
export const liveClient = async (): Promise<SupabaseClient | undefined> => {
  const client = await db()
  const { data } = await client.auth.getSession()
  if (!data.session) return undefined
  await client.realtime.setAuth(data.session.access_token)
  return client
}

let count = 0

const listen = <Row extends object>(
  event: 'INSERT' | '*',
  { name, table, filter, onRow, onLive }: RowWatch<Row>,
): (() => void) => {
  let ended = false
  let channel: RealtimeChannel | undefined
  const join = async (): Promise<void> => {
    const client = await liveClient()
    if (!client || ended) return
    // The library types each event by itself, though all are heard alike.
    const wish = { event: event as 'INSERT', schema: 'public', table, ...(filter && { filter }) }
    // A channel of the same name may still be on its way out, and would take no listeners.
    channel = client
      .channel(`${name}:${(count += 1)}`)
      .on<Row>('postgres_changes', wish, change => !ended && onRow(change.new))
      .on('system', {}, ({ extension, status }) => {
        if (!ended && extension === 'postgres_changes' && status === 'ok') onLive?.()
      })
      .subscribe()
  }
  const joined = join().catch((error: unknown) => console.error(`Couldn't watch ${name}`, error))
  return () => {
    ended = true
    void joined.then(async () => channel && (await db()).removeChannel(channel))
  }
}
