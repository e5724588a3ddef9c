/** Trays: the tasks that each agent works on, has before it, or has stopped with. */
import type { AgentInfo } from '../agents/agents'
import { grouped } from '../basics/lists'
import { isRecent, type Timestamp } from '../basics/timestamp'
import type { BoardCard, CardWait, ParkReason } from '../board/board'
import { isPerson } from '../board/people'
import type { BlockedBy } from '../board/waitStatus'
import { waitStatus } from '../board/waitStatus'
import { needOfCard, type Standings, startsInRun, waitsByItself } from '../standing/cardNeeds'
import type { Task } from './tasks'
import { asksPerson, findTask, isUnderWay, numberInLine, wasStopped } from './taskStates'

export type TrayState = 'running' | 'queued' | 'waiting' | 'stopped' | 'done'

type StopReason = ParkReason | 'failed'

export type TrayRow = {
  readonly card: BoardCard
  readonly task?: Task
  readonly agent?: AgentInfo
  readonly state: TrayState
  readonly line: string
  readonly paused?: true
  /** Its turn waits for the person's answer. */
  readonly asks?: true
  readonly blocked?: BlockedBy
  readonly reason?: StopReason
  /** Of one that has stopped. What needs nobody, and what the person ended themselves, is quiet. */
  readonly tone?: 'needs' | 'danger' | 'quiet'
  /** It has stopped and goes on without the person. */
  readonly goesOn?: true
}

const STOP_REASON: Readonly<Record<StopReason, string>> = {
  asked: 'Needs your decision',
  unfinished: 'Needs your decision',
  permission: 'Needs your permission',
  destructive: 'Safety stop',
  'usage-limit': 'Usage limit',
  budget: 'Budget reached',
  checks: 'Failed checks',
  review: 'Failed review',
  turns: 'Out of turns',
  loop: 'Going in circles',
  branch: 'Uncommitted changes',
  conflict: 'Merge conflict',
  elsewhere: 'Not on this computer',
  failed: "Couldn't finish",
}

/** The stops that trying again answers. The others wait for a decision. */
export const RETRYABLE: ReadonlySet<StopReason> = new Set([
  'usage-limit',
  'budget',
  'checks',
  'review',
  'turns',
  'loop',
  'failed',
])

/** How long a finished task stays in its tray. */
export const DONE_LINGER_MS = 1400

/** What an agent is doing, in a line. */
type LineOf = (agent: AgentInfo) => string | undefined

/** Running tasks first, then queued, waiting and stopped ones. */
export const trayRows = (office: Standings, lineOf: LineOf): readonly TrayRow[] =>
  office.board
    .filter(card => card.column !== 'done' || isUnderWay(findTask(office.tasks, card.taskId)))
    .flatMap(card => {
      const task = findTask(office.tasks, card.taskId)
      const standing = standingOf(card, task, office)
      if (!standing) return []
      const worker = workerOn(card, task)
      const agent = office.agents.find(({ id }) => id === worker)
      return { card, task, agent, ...standing, line: standing.line || (agent && lineOf(agent)) || 'Working' }
    })
    .toSorted((a, b) => GROUPS.indexOf(a.state) - GROUPS.indexOf(b.state) || rankOf(a) - rankOf(b))

/** The rows by the id of their task's agent. A task that has just finished leads its list. */
export const agentTaskRows = (
  office: Standings,
  lineOf: LineOf,
  now: Timestamp,
): ReadonlyMap<string | undefined, readonly TrayRow[]> => {
  const done: TrayRow[] = []
  for (const card of office.board) {
    const task = findTask(office.tasks, card.taskId)
    if (task?.status === 'done' && isRecent(task.updatedAt, DONE_LINGER_MS, now))
      done.push({ card, task, state: 'done', line: 'Done' })
  }
  const rows = [...done, ...trayRows(office, lineOf)].filter(({ task }) => task)
  return grouped(rows, ({ agent, task }) => agent?.id ?? task?.agentId)
}

/** Who is at a card. Once its run has ended, that is whoever has the card by now. */
export const workerOn = ({ assignee }: BoardCard, task: Task | undefined): string | undefined => {
  if (task && isUnderWay(task)) return task.agentId
  return isPerson(assignee) ? undefined : assignee || task?.agentId
}

type Standing = Omit<TrayRow, 'card' | 'task' | 'agent'>

const standingOf = (card: BoardCard, task: Task | undefined, office: Standings): Standing | undefined => {
  if (asksPerson(task, office.agents)) return { state: 'running', line: 'Needs your answer', asks: true }
  if (task?.status === 'running') return { state: 'running', line: task.step ?? '' }
  if (task?.status === 'queued') return queued(task, office)
  if (card.column === 'done' || task?.status === 'done') return undefined
  if (card.waiting) return waiting(card.waiting, office)
  // What a person has taken on since is no agent's any more.
  return task && !isPerson(card.assignee) ? stopped(card, task, office) : undefined
}

const queued = (task: Task, { agents }: Standings): Standing => {
  const { paused, queuePos, agentId } = task
  const number = numberInLine(
    task,
    agents.find(({ id }) => id === agentId),
  )
  const place = queuePos === 1 ? ' · next' : number ? ` · #${number}` : ''
  return { state: 'queued', line: (paused ? 'Paused' : 'Queued') + place, ...(paused && { paused }) }
}

const waiting = (wait: CardWait, office: Standings): Standing => {
  const status = waitStatus(wait, office.board, office.tasks, office)
  if (!status) return { state: 'waiting', line: wait.label.replace(/:\s*/, ' · ') }
  if (status.kind === 'waiting') {
    return { state: 'waiting', line: `Waiting on ${status.title}${status.more ? ` +${status.more}` : ''}` }
  }
  const { cardId, title, reason, asks } = status
  return {
    state: 'waiting',
    line: `Blocked: ${title} ${reason}`,
    blocked: { cardId, title, reason, ...(asks && { asks }) },
  }
}

const stopped = (card: BoardCard, task: Task, office: Standings): Standing | undefined => {
  const { needsInput, column } = card
  const { status, result = '' } = task
  // It can be tried again from here, unless the person has put its card somewhere else.
  const wasCutOff = result.trim() === 'Stopped.'
  const isPutAside = wasStopped(task) && (!wasCutOff || column === 'backlog')
  if (status !== 'input' && (status !== 'failed' || isPutAside)) return undefined
  const reason = needsInput?.reason ?? 'failed'
  const hasFailed = reason === 'failed' && !wasStopped(task)
  const goesOn = needsInput ? waitsByItself(needsInput, office) : startsInRun(card, office.autopilot)
  return {
    state: 'stopped',
    reason,
    tone: hasFailed ? 'danger' : needOfCard(card, office) ? 'needs' : 'quiet',
    ...(goesOn && { goesOn: true }),
    line: wasCutOff && !needsInput ? 'Stopped mid-run' : STOP_REASON[reason],
  }
}

const GROUPS: readonly TrayState[] = ['running', 'queued', 'waiting', 'stopped']

/** Within its group: the newest start, the next in the queue, the longest wait or the oldest stop comes first. */
const rankOf = ({ state, card, task }: TrayRow): number => {
  if (state === 'running') return -(card.startedAt ?? 0)
  if (state === 'queued') return task?.queuePos ?? Number.MAX_SAFE_INTEGER
  return state === 'waiting' ? (card.waiting?.since ?? 0) : card.updatedAt
}
