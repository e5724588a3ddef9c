/** The board in four columns, and how a card stands there. */
import type { BoardCard, BoardColumn, CardInput } from '../../board/board'
import { wasCancelled } from '../../board/doneNotes'
import type { Task } from '../../tasks/tasks'

export const SIMPLE_COLUMNS = [
  { id: 'ideas', title: 'Ideas', hint: 'Not planned yet', columns: ['backlog'] },
  { id: 'planned', title: 'Planned', hint: 'Up next', columns: ['todo'] },
  { id: 'working', title: 'Working', hint: 'The team is on it', columns: ['doing', 'review'] },
  { id: 'done', title: 'Done', hint: 'Finished', columns: ['done'] },
] as const

export type SimpleColumn = (typeof SIMPLE_COLUMNS)[number]['id']

export const simpleColumn = (column: BoardColumn): SimpleColumn =>
  SIMPLE_COLUMNS.find(({ columns }) => columns.some(gathered => gathered === column))?.id ?? 'working'

export const simpleStatus = (card: BoardCard, task?: Pick<Task, 'status'>): string => {
  const { column, needsInput, blocked, landError, review, waiting } = card
  if (column === 'done') return wasCancelled(card) ? 'Cancelled' : 'Finished'
  if (needsInput) return goesOnByItself(needsInput) ?? 'Waiting on you'
  if (blocked || landError) return 'Stuck, waiting on you'
  if (column === 'review') return review?.verdict === 'running' ? 'Being checked' : 'Ready for you to approve'
  if (waiting) return WAITS_FOR_OTHERS
  if (column === 'doing') {
    if (task?.status === 'running') return 'Being worked on now'
    return task?.status === 'queued' ? 'Next in line' : 'In progress'
  }
  if (column === 'todo') return task?.status === 'proposed' ? 'In the plan, waiting for your go' : 'Planned'
  return 'An idea'
}

export const WAITS_FOR_OTHERS = 'Waiting for other work to finish'

/** What is said of a park that doesn't wait on the owner; nothing for one that does. */
export const goesOnByItself = ({ manager, reason }: CardInput): string | undefined => {
  if (manager === 'asking') return 'Asking the manager'
  return reason === 'usage-limit' ? 'Paused for a while, picks up by itself' : undefined
}

/** Whether the hire itself stopped to ask something. */
export const isQuestion = ({ reason }: CardInput): boolean => reason === 'asked' || reason === 'unfinished'
