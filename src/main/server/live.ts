/** Rows that are written on the team server, as they come. */
import type { RealtimeChannel } from '@supabase/supabase-js'
import { db } from './client'

type Watch<Row> = {
  /** Of the connection's channel; each watch makes its own name from it. */
  readonly name: string
  readonly table: string
  /** As in "channel_id=eq.5". Without one, every row comes that the person may read. */
  readonly filter?: string
  readonly onRow: (row: Row) => void
  /** From now on each row comes. It happens again after the connection was lost, and rows may be missing before it. */
  readonly onLive?: () => void
}

let count = 0

/** Hears of each new row of a table, until it is called off. */
export const watchNewRows = <Row extends object>(watch: Watch<Row>): (() => void) => {
  let ended = false
  let channel: RealtimeChannel | undefined
  const join = async (): Promise<void> => {
    const client = await db()
    const { data } = await client.auth.getSession()
    if (!data.session || ended) return
    await client.realtime.setAuth(data.session.access_token)
    if (ended) return
    const { table, filter } = watch
    // A channel of the same name may still be on its way out, and would take no listeners.
    channel = client
      .channel(`${watch.name}:${(count += 1)}`)
      .on<Row>(
        'postgres_changes',
        { event: 'INSERT', schema: 'public', table, ...(filter && { filter }) },
        change => !ended && watch.onRow(change.new),
      )
      .on('system', {}, ({ extension, status }) => {
        if (!ended && extension === 'postgres_changes' && status === 'ok') watch.onLive?.()
      })
      .subscribe()
  }
  const joined = join().catch((error: unknown) => console.error(`Couldn't watch ${watch.name}`, error))
  return () => {
    ended = true
    void joined.then(async () => channel && (await db()).removeChannel(channel))
  }
}
