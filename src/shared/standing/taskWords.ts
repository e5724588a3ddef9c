/** How a run of work stands, in a word. Every screen has the same one. */
import { type BoardCard, isFinishedColumn } from '../board/board'
import type { InboxItem, Task, TaskStatus } from '../tasks/tasks'
import { asksPerson, failedItself, findTask, isOfStopped, isUnderWay, wasStopped } from '../tasks/taskStates'
import { needOfCard, type Standings } from './cardNeeds'

const STATUS_LABEL: Readonly<Record<TaskStatus, string>> = {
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

/**
 * A task as it stands for the person, with its card: finished work that they are to approve waits for them, and so does an
 * agent that has asked them something in its chat. One that goes on by itself doesn't.
 */
export const asItStands = (task: Task, card: BoardCard | undefined, office: Standings): Task => {
  if (asksPerson(task, office.agents)) return { ...task, status: 'input' }
  if (!card) return task
  if (needOfCard(card, office)) return failedItself(task) ? task : { ...task, status: 'input' }
  return task.status === 'input' ? { ...task, status: 'waiting' } : task
}

/** What the person ended themselves hasn't failed. */
export const taskWord = (task: Pick<Task, 'status' | 'result' | 'endedBy'>): string =>
  task.status === 'failed' && wasStopped(task) ? 'Stopped' : STATUS_LABEL[task.status]

type Ended = {
  readonly word: string
  readonly tone: 'ok' | 'needs' | 'danger' | 'quiet'
}

/** How a task that ended stands by now: its card may have been sent back, or need the person, since it reported. */
export const endedWord = (
  item: Pick<InboxItem, 'ok' | 'summary' | 'endedBy'>,
  card: BoardCard | undefined,
  office: Standings,
): Ended => {
  const isAgain = card !== undefined && isUnderWay(findTask(office.tasks, card.taskId))
  const { ok } = item
  const isStopped = isOfStopped(item)
  const isOver = card !== undefined && isFinishedColumn(card.column)
  if (!ok && !isAgain && !isStopped && !isOver) return { word: STATUS_LABEL.failed, tone: 'danger' }
  const need = card && needOfCard(card, office)
  if (need) return { word: need.kind === 'review' ? 'Needs your review' : 'Needs you', tone: 'needs' }
  if (!ok && isAgain) return { word: 'Running again', tone: 'quiet' }
  if (!ok) return { word: isStopped ? 'Stopped' : STATUS_LABEL.failed, tone: 'quiet' }
  if (card?.review?.verdict === 'fail' && !isFinishedColumn(card.column))
    return { word: 'Sent back', tone: 'quiet' }
  return card?.column === 'review'
    ? { word: 'In review', tone: 'quiet' }
    : { word: 'Task Complete', tone: 'ok' }
}
