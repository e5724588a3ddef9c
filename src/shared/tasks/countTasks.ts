import type { OlderTask } from '../channels/officeEvents'
import type { Task, TaskStatus } from './tasks'

/** How many tasks, of one agent if it is given, have one of the statuses: those that the window holds and all others. */
export const countTasks = (
  tasks: readonly Pick<Task, 'agentId' | 'status'>[],
  olderTasks: Readonly<Record<string, OlderTask>> | undefined,
  statuses: readonly TaskStatus[],
  agentId?: string,
): number =>
  [...tasks.map(task => [task.agentId, task.status] as const), ...Object.values(olderTasks ?? {})].filter(
    ([agent, status]) => statuses.includes(status) && (agentId === undefined || agent === agentId),
  ).length
