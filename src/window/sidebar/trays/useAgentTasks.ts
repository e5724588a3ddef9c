/*
 * Builds the tray rows of the whole office when the standings or the wake time change, and hands
 * each agent its own part. While rendering, it compares the rows with a remembered record of their
 * states to find cards that have just arrived. One timer, set for the earliest moment at which a
 * finished row or a highlight runs out, moves the clock on and starts the same path again.
 */
import { useEffect, useMemo, useState } from 'react'
import type { Standings } from '../../../shared/standing/cardNeeds'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { TrayRow, TrayState } from '../../../shared/tasks/trayRows'
import { agentTaskRows, DONE_LINGER_MS } from '../../../shared/tasks/trayRows'
import { agentState } from '../../agents/agentState'
import type { OfficeState } from '../../app/state/officeState'
import { standingsOf } from '../../app/state/standings'

export type AgentTasks = {
  readonly rowsFor: (agentId: string) => readonly TrayRow[]
  /** The cards that just arrived. */
  readonly fresh: ReadonlySet<string>
}

/** How long an arrival stands out. */
const HIGHLIGHT_MS = 1600

/** Every agent's tray. It looks at the whole board, so the sidebar asks once for all its agents. */
export const useAgentTasks = (office: OfficeState): AgentTasks => {
  const standings = standingsOf(office)
  const [wokenAt, setWokenAt] = useState(0)
  const { byAgent, rows, now } = useMemo(() => trays(standings, wokenAt), [standings, wokenAt])
  // Cards present at the first render are recorded without being fresh, so mounting highlights
  // nothing.
  const [seen, setSeen] = useState(() => firstSight(rows))
  const latest = afterSight(seen, rows, now)
  if (latest !== seen) setSeen(latest)

  const nextChange = Math.min(
    ...rows.flatMap(({ state, task }) => (state === 'done' && task ? task.updatedAt + DONE_LINGER_MS : [])),
    ...latest.freshUntil.values(),
  )
  useEffect(() => {
    if (nextChange === Infinity) return
    // The time set is at least nextChange, even if the wall clock lags. Otherwise the entry would
    // still count as current, nextChange would stay the same and no new timer would be set.
    const wake = (): void => setWokenAt(Math.max(Date.now(), nextChange))
    const timer = setTimeout(wake, Math.max(50, nextChange + 20 - Date.now()))
    return () => clearTimeout(timer)
  }, [nextChange])

  return { rowsFor: agentId => byAgent.get(agentId) ?? [], fresh: new Set(latest.freshUntil.keys()) }
}

const trays = (office: Standings, wokenAt: Timestamp) => {
  const now = Math.max(Date.now(), wokenAt)
  const byAgent = agentTaskRows(office, agent => agentState(agent).detail, now)
  return { byAgent, rows: [...byAgent.values()].flat(), now }
}

/** By a card's id: how its row last stood, also once the row is gone, and how long it still stands out. */
type Seen = {
  readonly states: ReadonlyMap<string, TrayState>
  readonly freshUntil: ReadonlyMap<string, Timestamp>
}

const firstSight = (rows: readonly TrayRow[]): Seen => ({
  states: new Map(rows.map(({ card, state }) => [card.id, state])),
  freshUntil: new Map(),
})

/** The same record while nothing changed. */
const afterSight = (seen: Seen, rows: readonly TrayRow[], now: Timestamp): Seen => {
  const changed = rows.filter(({ card, state }) => seen.states.get(card.id) !== state)
  const stillFresh = [...seen.freshUntil].filter(([, until]) => until > now)
  // Returning the same object ends the rendering loop, since the hook sets state only when the
  // record differs.
  if (!changed.length && stillFresh.length === seen.freshUntil.size) return seen
  const arrivals = changed.filter(({ card, state }) => {
    // An unseen card counts as done, so a new queued card is an arrival. Going from waiting to
    // running is one too, from queued to running is not.
    const was = seen.states.get(card.id) ?? 'done'
    return state !== 'done' && (was === 'done' || (was === 'waiting' && state === 'running'))
  })
  return {
    states: new Map([...seen.states, ...firstSight(changed).states]),
    freshUntil: new Map([
      ...stillFresh,
      ...arrivals.map(({ card }) => [card.id, now + HIGHLIGHT_MS] as const),
    ]),
  }
}
