/** What the states of tasks mean for their cards. */
import type { AgentInfo } from '../agents/agents'
import { type BoardCard, isFinishedColumn, type ParkReason } from '../board/board'
import type { InboxItem, Task, TaskStatus } from './tasks'

/** What a card that is planned anew leaves behind. */
export const STALE: ReadonlySet<TaskStatus> = new Set(['input', 'waiting', 'failed'])

/** The stops that a stronger model might get past. Money that is used up is the person's to add to. */
export const STRUGGLES: ReadonlySet<ParkReason> = new Set(['checks', 'loop', 'turns'])

/** Tasks in a list, or by their ids. */
export type Tasks = readonly Task[] | { readonly get: (id: string) => Task | undefined }

export const findTask = (tasks: Tasks, id: string | undefined): Task | undefined => {
  if (!id) return undefined
  return 'get' in tasks ? tasks.get(id) : tasks.find(task => task.id === id)
}

/**
 * Whether a card's work is finished, so that nothing starts it again: it can be approved, closed or sent back with
 * a note, and only the last runs it again.
 */
export const isFinished = (card: Pick<BoardCard, 'column' | 'taskId'>, tasks: Tasks): boolean =>
  isFinishedColumn(card.column) && findTask(tasks, card.taskId)?.status === 'done'

/**
 * Where what the person says about a card's work reaches its agent in the checkout of that work: in the run under way, in
 * one that it is sent back to, or on the card, for when it starts again. Nowhere for a card whose run this computer
 * doesn't know.
 */
export const hearsComments = (
  card: Pick<BoardCard, 'column' | 'taskId'>,
  tasks: Tasks,
): 'run' | 'back' | 'card' | undefined => {
  if (isUnderWay(findTask(tasks, card.taskId))) return 'run'
  if (isFinished(card, tasks)) return 'back'
  return isFinishedColumn(card.column) ? undefined : 'card'
}

/** Whether a task was started and hasn't ended: it runs, or waits for its turn, for other cards or for the person. */
export const isUnderWay = (task: Pick<Task, 'status'> | undefined): boolean =>
  task !== undefined && UNDER_WAY.has(task.status)

const UNDER_WAY: ReadonlySet<TaskStatus> = new Set(['queued', 'running', 'waiting', 'input'])

/**
 * Whether a task is another run of a standing job. What the person agreed to once is no news when it went well: nobody has
 * to think of what is next each time.
 */
export const isAnotherRun = ({ startedBy }: Pick<Task, 'startedBy'>): boolean => startedBy === 'rhythm'

/** Whether the person ended a run: they stopped it, moved its card away, or sent it back. */
export const wasStopped = ({ endedBy, result = '' }: Pick<Task, 'endedBy' | 'result'>): boolean =>
  endedBy ? endedBy === 'person' : /^\s*(?:Stopped|Sent back|You sent it back)\b/.test(result)

/** The same for its report in the inbox. */
export const isOfStopped = ({ endedBy, summary }: Pick<InboxItem, 'endedBy' | 'summary'>): boolean =>
  wasStopped({ endedBy, result: summary })

/** Whether a task has failed by itself. What the person ended hasn't. */
export const failedItself = (task: Pick<Task, 'status' | 'result' | 'endedBy'> | undefined): boolean =>
  task?.status === 'failed' && !wasStopped(task)

/** What the person is told of a run that they stopped. */
export const YOU_STOPPED_IT = 'You stopped it.'
/** The same where a teammate may have done that. */
export const IT_WAS_STOPPED = 'It was stopped.'

/**
 * A queued task's number in its agent's line, in which what the agent is at comes first. One that waits for a limit, or for
 * a service to answer, may be the first itself.
 */
export const numberInLine = (
  { queuePos }: Pick<Task, 'queuePos'>,
  agent: Pick<AgentInfo, 'status'> | undefined,
): number | undefined => queuePos && queuePos + Number(agent?.status !== 'idle')

/** Whether a running task's agent has asked the person something in its chat, and waits there. */
export const asksPerson = (
  task: Pick<Task, 'status' | 'agentId'> | undefined,
  agents: readonly (Pick<AgentInfo, 'id'> & Partial<Pick<AgentInfo, 'status'>>)[],
): boolean =>
  task?.status === 'running' && agents.find(({ id }) => id === task.agentId)?.status === 'needs_you'
