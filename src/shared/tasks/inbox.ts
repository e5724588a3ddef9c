/** The rules of the inbox of ended tasks. */
import { shorten } from '../basics/cutText'
import type { ChangelogEntry } from '../board/changelog'
import type { InboxItem } from './tasks'

const MOST_ITEMS = 200

/** Keeps the inbox short: the oldest finished items go first, then the oldest failures. */
export const capInbox = (items: readonly InboxItem[], cap = MOST_ITEMS): readonly InboxItem[] => {
  if (items.length <= cap) return items
  const ranked = items.toSorted((a, b) => Number(b.ok) - Number(a.ok) || a.at - b.at)
  const dropped = new Set(ranked.slice(0, items.length - cap))
  return items.filter(item => !dropped.has(item))
}

/** Adds an ended task. A newer end takes the place of the same task's or card's earlier one. */
export const addToInbox = (items: readonly InboxItem[], item: InboxItem): readonly InboxItem[] => {
  const { taskId, cardId } = item
  const isSameWork = (other: InboxItem): boolean =>
    other.taskId === taskId || (cardId !== undefined && other.cardId === cardId)
  return capInbox([...items.filter(other => !isSameWork(other)), item])
}

const LONGEST_SUMMARY = 200

/** An ended task with the first line of its report. */
export const inboxItemFor = ({
  report,
  ...task
}: Omit<InboxItem, 'summary'> & { readonly report: string }): InboxItem => {
  const line = report.trim().split('\n', 1)[0]?.trim() ?? ''
  return { ...task, summary: shorten(line, LONGEST_SUMMARY) }
}

/** Failures lead, oldest first, so that no new arrival shifts them; then the finished tasks, newest first. */
export const inboxOrder = (items: readonly InboxItem[]): readonly InboxItem[] =>
  items.toSorted((a, b) => Number(a.ok) - Number(b.ok) || (a.ok ? b.at - a.at : a.at - b.at))

const isFinishEntry = ({ kind }: ChangelogEntry): boolean => kind === 'finished' || kind === 'failed'

/** Every task that ever ended, in the order in which they did. */
export const finishedTasks = (changelog: readonly ChangelogEntry[]): readonly ChangelogEntry[] =>
  changelog.filter(isFinishEntry).toSorted((a, b) => a.at - b.at)
