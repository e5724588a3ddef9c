/** How a run of work stands, in a word. Every screen has the same one. */
import type { AgentInfo } from '../agents/agents'
import { type BoardCard, isFinishedColumn } from '../board/board'
import type { InboxItem, Task, TaskStatus } from '../tasks/tasks'
import { asksPerson, wasStopped } from '../tasks/taskStates'
import { needOfCard, type Standings } from './cardNeeds'

export const STATUS_LABEL: Readonly<Record<TaskStatus, string>> = {
  proposed: 'Draft',
  carded: 'On the board',
  queued: 'Queued',
  running: 'In progress',
  waiting: 'Waiting',
  input: 'Waiting on you',
  done: 'Done',
  declined: 'Declined',
  failed: "Couldn't finish",
  superseded: 'Superseded',
}

/** A task as it stands for the person: one whose agent has asked them something in its chat waits for them. */
export const asItStands = (task: Task, agents: readonly AgentInfo[]): Task =>
  asksPerson(task, agents) ? { ...task, status: 'input' } : task

/** What the person ended themselves hasn't failed. */
export const taskWord = (task: Pick<Task, 'status' | 'result'>): string =>
  task.status === 'failed' && wasStopped(task) ? 'Stopped' : STATUS_LABEL[task.status]

type Ended = {
  readonly word: string
  readonly tone: 'ok' | 'needs' | 'danger' | 'quiet'
}

/** How a task that ended stands by now: its card may have been sent back, or need the person, since it reported. */
export const endedWord = (
  { ok, summary }: Pick<InboxItem, 'ok' | 'summary'>,
  card: BoardCard | undefined,
  office: Standings,
): Ended => {
  if (!ok) {
    return wasStopped({ result: summary })
      ? { word: 'Stopped', tone: 'quiet' }
      : { word: STATUS_LABEL.failed, tone: 'danger' }
  }
  const need = card && needOfCard(card, office)
  if (need) return { word: need.kind === 'review' ? 'Needs your review' : 'Needs you', tone: 'needs' }
  if (card?.review?.verdict === 'fail' && !isFinishedColumn(card.column))
    return { word: 'Sent back', tone: 'quiet' }
  return card?.column === 'review'
    ? { word: 'In review', tone: 'quiet' }
    : { word: 'Task Complete', tone: 'ok' }
}
