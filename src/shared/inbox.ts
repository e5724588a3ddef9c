/** The rules of the inbox of ended tasks. */
import type { InboxItem } from './tasks'

const MOST_ITEMS = 200

/** Keeps the inbox short: the oldest finished items go first, then the oldest failures. */
export const capInbox = (items: readonly InboxItem[], cap = MOST_ITEMS): readonly InboxItem[] => {
  if (items.length <= cap) return items
  const ranked = items.toSorted((a, b) => Number(b.ok) - Number(a.ok) || a.at - b.at)
  const dropped = new Set(ranked.slice(0, items.length - cap))
  return items.filter(item => !dropped.has(item))
}
