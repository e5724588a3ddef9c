/** What stands on the page of everything in progress. */
import type { AgentInfo } from '../../../shared/agents/agents'
import type { TrayRow } from '../../../shared/tasks/trayRows'
import { trayRows, workerOn } from '../../../shared/tasks/trayRows'
import { needOfCard, type Standings, whyNeedsYou } from '../../../shared/standing/cardNeeds'
import { findTask } from '../../../shared/tasks/taskStates'

type Rows = readonly TrayRow[]

export type AgentsPage = {
  readonly running: Rows
  /** All that waits for the person, finished work that they are to approve included. */
  readonly stopped: Rows
  /** Agents that ask the person something without a card. */
  readonly asking: readonly AgentInfo[]
  readonly waiting: Rows
  readonly queued: Rows
  /** Those that no row names. */
  readonly idle: readonly AgentInfo[]
}

/** The rows of the sidebar's trays by state, each group in their order, and what else needs the person. */
export const agentsPage = (
  standings: Standings,
  lineOf: (agent: AgentInfo) => string | undefined,
): AgentsPage => {
  const { board, agents } = standings
  const rows = trayRows(standings, lineOf)
  const needs = new Map(
    board.flatMap(card => {
      const need = needOfCard(card, standings)
      return need ? [[card.id, need] as const] : []
    }),
  )
  const listed = new Set(rows.map(({ card }) => card.id))
  const stopped = [
    ...rows.filter(({ card }) => needs.has(card.id)),
    ...board
      .filter(({ id }) => needs.has(id) && !listed.has(id))
      .map((card): TrayRow => {
        const task = findTask(standings.tasks, card.taskId)
        const need = needs.get(card.id)
        const worker = workerOn(card, task)
        const agent = need?.kind === 'chat' ? need.asker : agents.find(({ id }) => id === worker)
        return { card, task, agent, state: 'stopped', line: whyNeedsYou(card, standings, 'developer') ?? '' }
      }),
  ]
  // What the person stopped themselves, or has put away, keeps nobody busy.
  const others = rows.filter(
    ({ card, state, goesOn }) => !needs.has(card.id) && (state !== 'stopped' || goesOn),
  )
  const inState = (wanted: TrayRow['state']): Rows => others.filter(({ state }) => state === wanted)
  const busy = new Set([...others, ...stopped].map(({ agent }) => agent?.id))
  const needy = new Set(stopped.map(({ agent }) => agent?.id))
  return {
    running: inState('running'),
    stopped,
    // Also one whose next card is queued or waits meanwhile.
    asking: agents.filter(({ id, status }) => status === 'needs_you' && !needy.has(id)),
    waiting: [...inState('waiting'), ...inState('stopped')],
    queued: inState('queued'),
    idle: agents.filter(({ id, status }) => status !== 'needs_you' && !busy.has(id)),
  }
}

/** A run's clock: "0:42", "12:05" or "1:02:09". */
export const elapsed = (ms: number): string => {
  const seconds = Math.max(0, Math.floor(ms / 1000))
  const hours = Math.floor(seconds / 3600)
  const minutes = Math.floor(seconds / 60) % 60
  const two = (part: number): string => String(part).padStart(2, '0')
  return hours > 0 ? `${hours}:${two(minutes)}:${two(seconds % 60)}` : `${minutes}:${two(seconds % 60)}`
}
