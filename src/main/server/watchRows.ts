/** Follows rows of the team server live. */
import { clientId, db } from './client'

type Rows = { readonly table: string; readonly filter?: string }

const RADIX = 36

/**
 * Calls back on every change to some rows, and each time the watch is live, since what changed before that goes
 * unheard. The answer ends it.
 */
export const watchRows = (name: string, rows: Rows, onChange: () => void): (() => void) => {
  let stop: (() => void) | undefined
  let stopped = false
  const start = async (): Promise<void> => {
    const client = await db()
    // Without the sign-in, the server would tell of no row.
    await client.realtime.setAuth()
    if (stopped) return
    // A channel of its own: one that is there takes no more listeners.
    const ending = Math.random().toString(RADIX).slice(2, 8)
    const channel = client
      .channel(`${name}:${clientId()}:${ending}`)
      .on('postgres_changes', { event: '*', schema: 'public', ...rows }, () => onChange())
      .on('system', {}, ({ extension, status }) => {
        if (extension === 'postgres_changes' && status === 'ok') onChange()
      })
      .subscribe()
    stop = () => void client.removeChannel(channel)
  }
  start().catch((error: unknown) => console.error(`Couldn't watch ${rows.table}`, error))
  return () => {
    stopped = true
    stop?.()
  }
}
