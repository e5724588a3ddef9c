/** What stands on the page of everything in progress. */
import type { AgentInfo } from '../../../shared/agents/agents'
import type { TrayRow } from '../../../shared/tasks/trayRows'
import { trayRows } from '../../../shared/tasks/trayRows'
import { needOfCard, type Standings, whyNeedsYou } from '../../../shared/standing/cardNeeds'
import { findTask } from '../../../shared/tasks/taskStates'
import type { OfficeState } from '../../app/state/officeState'
import { tasksById } from '../../app/state/taskList'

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
  office: Omit<Standings, 'tasks'> & Pick<OfficeState, 'board' | 'tasks'>,
  lineOf: (agent: AgentInfo) => string | undefined,
): AgentsPage => {
  const { board, agents } = office
  const standings = { ...office, tasks: tasksById(office.tasks) }
  const rows = trayRows(standings, lineOf)
  const needing = new Set(board.filter(card => needOfCard(card, standings)).map(({ id }) => id))
  const listed = new Set(rows.map(({ card }) => card.id))
  const stopped = [
    ...rows.filter(({ card }) => needing.has(card.id)),
    ...board
      .filter(({ id }) => needing.has(id) && !listed.has(id))
      .map((card): TrayRow => {
        const task = findTask(standings.tasks, card.taskId)
        const agent = agents.find(({ id }) => id === (task?.agentId ?? card.assignee))
        return { card, task, agent, state: 'stopped', line: whyNeedsYou(card, standings, 'developer') ?? '' }
      }),
  ]
  const others = rows.filter(({ card }) => !needing.has(card.id))
  const inState = (wanted: TrayRow['state']): Rows => others.filter(({ state }) => state === wanted)
  const busy = new Set([...others, ...stopped].map(({ agent }) => agent?.id))
  const free = agents.filter(({ id }) => !busy.has(id))
  return {
    running: inState('running'),
    stopped,
    asking: free.filter(({ status }) => status === 'needs_you'),
    // A limit ends by itself.
    waiting: [...inState('waiting'), ...others.filter(({ reason }) => reason === 'usage-limit')],
    queued: inState('queued'),
    idle: free.filter(({ status }) => status !== 'needs_you'),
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
