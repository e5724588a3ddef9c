/** What stands on the page of everything in progress. */
import type { AgentInfo } from '../../../shared/agents/agents'
import type { TrayRow } from '../../../shared/tasks/trayRows'
import { trayRows } from '../../../shared/tasks/trayRows'
import type { OfficeState } from '../../app/state/officeState'
import { tasksById } from '../../app/state/taskList'

type Rows = readonly TrayRow[]

export type AgentsPage = {
  readonly running: Rows
  readonly stopped: Rows
  readonly waiting: Rows
  readonly queued: Rows
  /** Those that no row names. */
  readonly idle: readonly AgentInfo[]
}

/** The rows of the sidebar's trays by state, each group in their order. */
export const agentsPage = (
  { board, tasks, agents }: Pick<OfficeState, 'board' | 'tasks' | 'agents'>,
  lineOf: (agent: AgentInfo) => string | undefined,
): AgentsPage => {
  const rows = trayRows({ board, agents, tasks: tasksById(tasks) }, lineOf)
  const busy = new Set(rows.map(({ agent }) => agent?.id))
  const inState = (wanted: TrayRow['state']): Rows => rows.filter(({ state }) => state === wanted)
  return {
    running: inState('running'),
    stopped: inState('stopped'),
    waiting: inState('waiting'),
    queued: inState('queued'),
    idle: agents.filter(({ id }) => !busy.has(id)),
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
