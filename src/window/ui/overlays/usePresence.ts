/** Lets the rows of a list ease out: what left the list is drawn a moment longer. The data has changed at once. */
import { useEffect, useState } from 'react'
import type { Timestamp } from '../../../shared/basics/timestamp'

type Present<Item> = {
  readonly item: Item
  readonly leaving: boolean
  readonly goneAt?: Timestamp
}

/** As long as `--motion-row`. */
const HOLD_MS = 220
/** By then the motion has surely ended. */
const SLACK_MS = 20

/** The list's items, and in their old places those that just left it. */
export const usePresence = <Item>(
  list: readonly Item[],
  keyOf: (item: Item) => string,
): readonly Present<Item>[] => {
  const [drawn, setDrawn] = useState(() => entriesAfter([], list, keyOf))
  const staying = drawn.filter(({ leaving }) => !leaving)
  const isCurrent = staying.length === list.length && staying.every(({ item }, at) => item === list[at])
  const entries = isCurrent ? drawn : entriesAfter(drawn, list, keyOf)
  if (!isCurrent) setDrawn(entries)

  const firstGone = Math.min(...entries.map(({ goneAt = Infinity }) => goneAt))
  useEffect(() => {
    if (firstGone === Infinity) return undefined
    const drop = (): void => setDrawn(now => now.filter(({ goneAt }) => goneAt !== firstGone))
    const timer = setTimeout(drop, Math.min(firstGone - Date.now(), 0) + HOLD_MS + SLACK_MS)
    return () => clearTimeout(timer)
  }, [firstGone])
  return entries
}

const entriesAfter = <Item>(
  before: readonly Present<Item>[],
  list: readonly Item[],
  keyOf: (item: Item) => string,
): readonly Present<Item>[] => {
  const entries: Present<Item>[] = list.map(item => ({ item, leaving: false }))
  const keys = new Set(list.map(keyOf))
  const now = Date.now()
  for (const [at, { item, goneAt = now }] of before.entries()) {
    if (keys.has(keyOf(item)) || matchMedia('(prefers-reduced-motion: reduce)').matches) continue
    entries.splice(at, 0, { item, leaving: true, goneAt })
  }
  return entries
}
