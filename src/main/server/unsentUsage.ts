/**
 * Turns that the team server hasn't recorded yet. It may be out of reach for days, and what agents used meanwhile counts
 * toward the team's budgets all the same: in the month in which the server hears of it.
 */
import { join } from 'node:path'
import { takingTurns } from '../../shared/basics/takingTurns'
import { dataDir } from '../files/dataDir'
import { readJson, saveSoon } from '../files/store'
import { db, keptUserId } from './client'

type UsageRow = {
  /** Made here: a row whose answer got lost is sent again, and counts once. */
  readonly id: string
  readonly team_id: string
  readonly project_id: string
  readonly agent: string
  readonly cost_usd: number
  readonly tokens: number
}

/** The server takes whoever sends a row for the one who used it. */
type Unsent = { readonly userId: string; readonly row: UsageRow }

let kept: readonly Unsent[] | undefined

const file = (): string => join(dataDir(), 'team-usage.json')

const unsent = (): readonly Unsent[] => (kept ??= readJson<readonly Unsent[]>(file(), []))

const keep = (rows: readonly Unsent[]): void => {
  kept = rows
  saveSoon(file(), () => kept)
}

/** Has a turn go to the server, now or once that is back. Without a sign-in it is nobody's. */
export const keepUsage = async (row: UsageRow): Promise<void> => {
  const userId = await keptUserId()
  if (userId) keep([...unsent(), { userId, row }])
}

const inTurn = takingTurns()

/** Sends what the person who is signed in has used. It never fails: what the server doesn't answer stays for later. */
export const sendUsage = (): Promise<void> =>
  inTurn(async () => {
    if (!unsent().length) return
    try {
      const userId = await keptUserId()
      await sendRows(unsent().flatMap(each => (each.userId === userId ? each.row : [])))
    } catch (error) {
      console.error("Couldn't record usage", error)
    }
  })

const sendRows = async (rows: readonly UsageRow[]): Promise<void> => {
  if (!rows.length) return
  const known = { onConflict: 'id', ignoreDuplicates: true }
  const { error, status } = await (await db()).from('usage_events').upsert([...rows], known)
  if (error && (status === 0 || status >= 500 || status === TOO_OLD_A_SIGN_IN)) throw error
  // One that is refused, as for a team that the person has left, takes no others along.
  if (error && rows.length > 1) {
    for (const row of rows) await sendRows([row])
    return
  }
  if (error) console.error("Couldn't record usage", error)
  keep(unsent().filter(({ row }) => !rows.includes(row)))
}

const TOO_OLD_A_SIGN_IN = 401
