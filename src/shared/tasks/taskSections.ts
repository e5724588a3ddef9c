/** A project's tasks in sections, by where their work stands, and which of the sections are folded. */
import { isRecord } from '../basics/shapes'
import type { BoardCard } from '../board/board'
import type { Task } from './tasks'

const TASK_SECTIONS = [
  { key: 'approval', label: 'Needs approval' },
  { key: 'working', label: 'Working' },
  { key: 'queued', label: 'Queued' },
  { key: 'todo', label: 'To do' },
  { key: 'backlog', label: 'Backlog' },
  { key: 'finished', label: 'Finished' },
] as const

export type SectionKey = (typeof TASK_SECTIONS)[number]['key']

type TaskSection = {
  readonly key: SectionKey
  readonly label: string
  /** Newest first. */
  readonly tasks: readonly Task[]
}

/** A task goes by its status, and by its card's column where the status doesn't say. */
const taskSection = ({ status }: Pick<Task, 'status'>, card?: Pick<BoardCard, 'column'>): SectionKey =>
  BY_STATUS[status] ?? BY_COLUMN[card?.column ?? 'todo']

const BY_STATUS: Readonly<Partial<Record<Task['status'], SectionKey>>> = {
  proposed: 'approval',
  running: 'working',
  queued: 'queued',
  input: 'working',
  done: 'finished',
  failed: 'finished',
  declined: 'finished',
}

const BY_COLUMN: Readonly<Record<BoardCard['column'], SectionKey>> = {
  backlog: 'backlog',
  todo: 'todo',
  doing: 'working',
  review: 'finished',
  done: 'finished',
}

/** The sections that have tasks. An earlier run of a card that was started anew has no card any more, and isn't listed. */
export const taskSections = (tasks: readonly Task[], board: readonly BoardCard[]): readonly TaskSection[] => {
  const cards = new Map(board.map(card => [card.taskId, card]))
  const newest = tasks
    .filter(({ id, status }) => status !== 'superseded' || cards.has(id))
    .toSorted((a, b) => b.updatedAt - a.updatedAt)
  return TASK_SECTIONS.map(({ key, label }) => ({
    key,
    label,
    tasks: newest.filter(task => taskSection(task, cards.get(task.id)) === key),
  })).filter(section => section.tasks.length > 0)
}

/** The sections that the person folded, or opened. */
type Folds = Readonly<Partial<Record<SectionKey, boolean>>>

/** Finished starts folded when it holds more tasks than this. */
const FINISHED_FOLD_OVER = 5

export const isFolded = (key: SectionKey, count: number, folds: Folds): boolean =>
  folds[key] ?? (key === 'finished' && count > FINISHED_FOLD_OVER)

const FINISHED_SHOWN = 10

/** The rows that an open section lists, and how many more it has. */
export const visibleRows = <Row>(
  key: SectionKey,
  tasks: readonly Row[],
  showAll: boolean,
): { readonly rows: readonly Row[]; readonly more: number } => {
  const rows = key === 'finished' && !showAll ? tasks.slice(0, FINISHED_SHOWN) : tasks
  return { rows, more: tasks.length - rows.length }
}

/** Where the window stores a project's folds. Unlike its other keys, this one never had the product's prefix. */
export const foldKey = (projectId: string): string => `tasks-folds:${projectId}`

export const readFolds = (stored: string | null | undefined): Folds => {
  try {
    const folds: unknown = JSON.parse(stored ?? '{}')
    if (!isRecord(folds)) return {}
    return Object.fromEntries(
      TASK_SECTIONS.flatMap(({ key }) => (typeof folds[key] === 'boolean' ? [[key, folds[key]]] : [])),
    )
  } catch {
    return {} // What can't be read is no choice yet.
  }
}
