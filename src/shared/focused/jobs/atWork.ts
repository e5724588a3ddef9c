/** What the people of a business are doing. Asked for each of them at every redraw, so it looks only at open work. */
import type { AgentInfo, StartList } from '../../agents/agents'
import { MINUTE } from '../../basics/durations'
import { oncePer } from '../../basics/oncePer'
import type { Timestamp } from '../../basics/timestamp'
import type { BoardCard } from '../../board/board'
import { cardsById } from '../../board/cardIndex'
import { checkerName } from '../../board/reviewMarks'
import type { Limits } from '../../standing/cardNeeds'
import { isActiveTask, type Task } from '../../tasks/tasks'
import { findTask, isUnderWay } from '../../tasks/taskStates'
import { type Named, nameIn } from '../plainWords'
import { isRowDone } from '../startRows'
import { goesOnByItself, WAITS_FOR_OTHERS } from './simpleBoard'

type Work = Limits & { readonly tasks: readonly Task[]; readonly board: readonly BoardCard[] }

export const tasksUnderWay = oncePer((tasks: readonly Task[]): readonly Task[] => tasks.filter(isUnderWay))

/** The open cards that are parked, waiting or being checked. */
const heldCards = oncePer((board: readonly BoardCard[]) =>
  board.filter(
    ({ column, needsInput, waiting, review }) =>
      column !== 'done' && (needsInput ?? waiting ?? review?.verdict === 'running'),
  ),
)

/**
 * Without `agents`, the tasks alone decide. With them, one agent marked as working is enough, and
 * the tasks aren't looked at.
 */
export const somethingRunning = ({
  tasks,
  agents = [],
}: Pick<Work, 'tasks'> & { readonly agents?: readonly Pick<AgentInfo, 'status'>[] }): boolean =>
  agents.some(({ status }) => status === 'working') ||
  tasksUnderWay(tasks).some(({ status }) => isActiveTask(status))

/**
 * `meta` comes only with the tone busy: the time spent so far and how many tasks are queued
 * behind.
 */
type AgentNow = {
  readonly tone: 'busy' | 'needs' | 'waiting' | 'next' | 'free'
  readonly line: string
  readonly meta?: string
}

/**
 * The first state that fits decides, from the most pressing down: a running task, something only
 * the owner can answer, a park that goes on by itself, the queue, a wait for others, and at last
 * free. Moving a step changes what an agent with several open jobs shows.
 */
export const agentNow = (agentId: string, office: Work, now: Timestamp = Date.now()): AgentNow => {
  const { tasks, board } = office
  const own = tasksUnderWay(tasks).filter(task => task.agentId === agentId)
  const cardOf = ({ id }: Task): BoardCard | undefined => cardsById(board).named(id)
  const titleOf = (task: Task): string => (cardOf(task) ?? task).title
  // A task without a `queuePos` counts as 0, so it comes before those with a higher place.
  const queued = own
    .filter(({ status }) => status === 'queued')
    .toSorted((a, b) => (a.queuePos ?? 0) - (b.queuePos ?? 0))

  const running = own.find(({ status }) => status === 'running')
  if (running) {
    // The card's start counts before the task's creation, so time spent in the queue stays out
    // where the card has a start. After 75 minutes with two tasks queued, `meta` reads "1 h 15 min
    // · 2 more after".
    const since = elapsed(now - (cardOf(running)?.startedAt ?? running.createdAt))
    const meta = queued.length ? `${since} · ${queued.length} more after` : since
    return { tone: 'busy', line: titleOf(running), meta }
  }

  // Cards belong to an agent through their task here, not through `assignee`, so a card whose task
  // isn't found drops out.
  const held = heldCards(board).flatMap(card => {
    const task = findTask(tasks, card.taskId)
    return task?.agentId === agentId ? { ...card, task } : []
  })
  const parks = held.flatMap(({ needsInput }) => needsInput ?? [])
  const asking = parks.find(({ manager }) => manager === 'asking')
  // A task can also wait for input with no park on its card, or with no card at all. One whose
  // card is done no longer counts.
  const waitsOnOwner =
    parks.some(park => !goesOnByItself(park, office)) ||
    own.some(task => task.status === 'input' && !cardOf(task)?.needsInput && cardOf(task)?.column !== 'done')
  // A park that the manager is asking about goes first, even when another one waits on the owner.
  if (waitsOnOwner && !asking) return { tone: 'needs', line: 'Waiting on your answer' }
  const park = asking ?? parks[0]
  // `goesOnByItself` gives the line to show, so its answer is both the test and the text.
  const byItself = park && goesOnByItself(park, office)
  if (byItself) return { tone: 'waiting', line: byItself }

  // Only the head of the queue is looked at. What a later task waits for doesn't show.
  if (queued[0]?.waitsFor) return { tone: 'waiting', line: queued[0].waitsFor }
  if (queued[0]) return { tone: 'next', line: `Next: ${titleOf(queued[0])}` }
  // `held` also has cards that are only being checked. Those don't count as waiting here, and
  // `reviewLine` words them instead. A wait left on a card whose task is done doesn't count
  // either.
  return held.some(({ waiting, task }) => waiting && task.status !== 'done')
    ? { tone: 'waiting', line: WAITS_FOR_OTHERS }
    : { tone: 'free', line: 'Available' }
}

/** "just started", "12 min", "1 h 15 min". */
const elapsed = (ms: number): string => {
  // Rounds down to whole minutes: 59.9 gives "59 min", and 120 gives "2 h" without a zero behind
  // it.
  const minutes = Math.floor(ms / MINUTE)
  if (minutes < 1) return 'just started'
  if (minutes < 60) return `${minutes} min`
  return `${Math.floor(minutes / 60)} h${minutes % 60 ? ` ${minutes % 60} min` : ''}`
}

/** The status of a hire whose work is with the checker, or of the checker itself. */
export const reviewLine = (
  agentId: string,
  { tasks, board, agents }: Work & { readonly agents?: Named },
): string | undefined => {
  // A running task settles it: either the agent fixes what a check sent back, or there is no
  // review line, even if another job of theirs is with the checker.
  const running = tasksUnderWay(tasks).find(task => task.agentId === agentId && task.status === 'running')
  if (running) {
    return cardsById(board).named(running.id)?.review?.verdict === 'fail' ? 'Fixing after review' : undefined
  }
  const checked = heldCards(board).filter(({ review }) => review?.verdict === 'running')
  const workerOf = (card: BoardCard): string | undefined => findTask(tasks, card.taskId)?.agentId
  // Either the assignee or the agent of the card's task will do, as the two may differ.
  const own = checked.find(card => card.assignee === agentId || workerOf(card) === agentId)
  if (own) return agents ? `Being checked by ${checkerName(own, agents)}` : 'Being checked'
  // Without `agents` the checker gets no line, while a worker still gets one without the checker's
  // name.
  const checking = agents && checked.find(({ review }) => review?.by === agentId)
  if (!checking) return undefined
  const worker = nameIn(agents, workerOf(checking) ?? checking.assignee)
  return worker ? `Checking ${worker}'s job` : 'Checking a job'
}

type StartProgress = {
  readonly done: number
  readonly total: number
  /** The rows that wait for the owner. */
  readonly waiting: number
  /**
   * An empty list is never open, and `doneAt` closes one even if some rows aren't done.
   */
  readonly open: boolean
}

export const startProgress = (start?: StartList): StartProgress => {
  const items = start?.items ?? []
  return {
    done: items.filter(isRowDone).length,
    total: items.length,
    waiting: items.filter(({ state }) => state === 'waiting').length,
    open: items.length > 0 && !start?.doneAt,
  }
}
