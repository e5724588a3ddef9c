/**
 * Keeps a project's list of tasks short, once each time the project opens: the failed runs of a card become one
 * record, and tasks that ended long ago move to an archive that nothing reads back.
 */
import { DAY } from '../../../shared/basics/durations'
import { sum } from '../../../shared/basics/lists'
import type { BoardCard } from '../../../shared/board/board'
import { capInbox } from '../../../shared/tasks/inbox'
import type { InboxItem, Task, TaskStatus } from '../../../shared/tasks/tasks'
import { besideState } from '../dataDir'
import { appendRecords } from '../jsonLines'

const ARCHIVE_AFTER_DAYS = 30

type TaskLists = {
  readonly tasks: readonly Task[]
  readonly taskInbox: readonly InboxItem[]
}

type Options = TaskLists & {
  /** The ids of tasks that something still points at: they stay as they are. */
  readonly keep: ReadonlySet<string>
  readonly cards?: readonly Pick<BoardCard, 'id' | 'assignee' | 'title'>[]
  readonly now?: number
  readonly days?: number
}

export type Compaction = TaskLists & {
  /** How many runs went into the record of a later one. */
  readonly folded: number
  readonly archived: readonly Task[]
}

/** Which tasks and inbox items stay, and which tasks go to the archive. */
export const compactTasks = ({
  tasks,
  taskInbox,
  keep,
  cards = [],
  now = Date.now(),
  days = ARCHIVE_AFTER_DAYS,
}: Options): Compaction => {
  const foldable = tasks.filter(({ id, status }) => BAD.includes(status) && !keep.has(id))
  const fates = new Map(groupsByCard(foldable, cards).flatMap(foldRuns))
  const left = tasks.flatMap(task => (fates.has(task) ? (fates.get(task) ?? []) : task))
  const limit = now - days * DAY
  const isOld = ({ id, status, finishedAt, updatedAt }: Task) =>
    FINISHED.includes(status) && !keep.has(id) && (finishedAt ?? updatedAt) < limit
  const gone = new Set([...fates].filter(([, record]) => !record).map(([{ id }]) => id))
  return {
    tasks: left.filter(task => !isOld(task)),
    taskInbox: capInbox(taskInbox.filter(({ taskId }) => !gone.has(taskId))),
    folded: tasks.length - left.length,
    archived: left.filter(isOld),
  }
}

/** The archive beside a project's state file. */
export const archiveFile = (stateFile: string): string => besideState(stateFile, '.archive.jsonl')

/**
 * Adds tasks to the archive. Fails when they can't be saved; then they must stay in the state, which a later
 * opening tries again.
 */
export const appendArchive = (file: string, tasks: readonly Task[]): void => {
  if (tasks.length) appendRecords(file, tasks)
}

/** Ended for good. */
const FINISHED: readonly TaskStatus[] = ['done', 'failed', 'superseded', 'carded']

const BAD: readonly TaskStatus[] = ['failed', 'superseded']

/** Runs by the same agent of the same card. Those without a known card are in no group. */
const groupsByCard = (runs: readonly Task[], cards: NonNullable<Options['cards']>): readonly Task[][] => {
  if (!runs.length) return [] // As mostly, and the board may be long.
  // Early runs don't name their card; a title that two cards of an agent share leads to neither.
  const byTitle = new Map<string, string | undefined>()
  for (const { id, assignee, title } of cards) {
    const key = titleKey(assignee, title)
    byTitle.set(key, byTitle.has(key) ? undefined : id)
  }
  const groups = new Map<string, Task[]>()
  for (const run of runs) {
    const cardId = run.runOf ?? byTitle.get(titleKey(run.agentId, run.title))
    if (!cardId) continue
    const key = `${run.agentId}\0${cardId}`
    const group = groups.get(key)
    if (group) group.push(run)
    else groups.set(key, [run])
  }
  return [...groups.values()]
}

const titleKey = (agentId: string | undefined, title: string) => `${agentId}\0${title.trim().toLowerCase()}`

/** What becomes of each run: the newest stands for all, the others go. */
const foldRuns = (runs: readonly Task[]): readonly (readonly [Task, Task | undefined])[] => {
  if (runs.length < 2) return []
  const newest = runs.reduce((latest, run) => (run.updatedAt >= latest.updatedAt ? run : latest))
  const counts = runs.map(
    ({ folded, createdAt, costUsd }) => folded ?? { count: 1, since: createdAt, costUsd: costUsd ?? 0 },
  )
  const folded = {
    count: sum(counts.map(({ count }) => count)),
    since: Math.min(...counts.map(({ since }) => since)),
    costUsd: Number(sum(counts.map(({ costUsd }) => costUsd)).toFixed(4)),
  }
  return runs.map(run => [run, run === newest ? { ...newest, folded } : undefined])
}
