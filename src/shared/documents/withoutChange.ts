/** Taking one change back out of a text that others have changed since. */
import { align, MAX_ALIGNED } from '../basics/align'
import { sum } from '../basics/lists'
import { sharedLines } from './sharedLines'

/** Some lines of the old text, from `from` up to `to`, that gave way to others. */
export type Hunk = { readonly from: number; readonly to: number; readonly lines: readonly string[] }

/**
 * What is there `now` without what made `before` into `after`. Nothing where that can't be told apart: others have changed
 * the same lines, or lines right beside them.
 */
export const withoutChange = (before: string, after: string, now: string): string | undefined => {
  const { text, clashes } = takeOut(before, after, now)
  return clashes ? undefined : text
}

/**
 * The same where others may have changed the same lines as well: these become what they were before, and nothing else that
 * others wrote is lost.
 */
export const takeOut = (
  before: string,
  after: string,
  now: string,
): { readonly text: string; readonly clashes: boolean } => {
  if (now === after) return { text: before, clashes: false }
  const base = linesOf(after)
  const back = hunksOf(base, linesOf(before)).flatMap(byLine)
  const since = hunksOf(base, linesOf(now)).flatMap(byLine)
  // What others have taken back already is done.
  const done = new Set(back.map(nameOf))
  const later = since.filter(other => !done.has(nameOf(other)))
  const clashes = later.some(other => {
    const own = back[firstPlace(back, ({ to }) => to >= other.from)]
    return own !== undefined && own.from <= other.to
  })
  const kept = later.filter(other => {
    const own = back[firstPlace(back, ({ to }) => to > other.from)]
    return own === undefined || own.from >= other.to
  })
  return { text: withHunks(base, [...kept, ...back]).join(''), clashes }
}

/** Some lines after changes in them, which may come in any order. */
export const withHunks = (base: readonly string[], hunks: readonly Hunk[]): readonly string[] => {
  const parts: (readonly string[])[] = []
  let at = 0
  for (const { from, to, lines } of hunks.toSorted((a, b) => a.from - b.from || a.to - b.to)) {
    parts.push(base.slice(at, from), lines)
    at = to
  }
  return [...parts, base.slice(at)].flat()
}

/** A change that takes lines away, or puts as many in their place, is one of each line. */
const byLine = (hunk: Hunk): readonly Hunk[] => {
  const { from, to, lines } = hunk
  if (lines.length && lines.length !== to - from) return [hunk]
  return Array.from({ length: to - from }, (_, at) => ({
    from: from + at,
    to: from + at + 1,
    lines: lines.slice(at, at + 1),
  }))
}

const nameOf = ({ from, to, lines }: Hunk): string => `${from}-${to} ${lines.join('')}`

/** Where the things begin of which this is true, in a list that has them last. */
const firstPlace = <Thing>(things: readonly Thing[], isTrue: (thing: Thing) => boolean): number => {
  let [low, high] = [0, things.length]
  while (low < high) {
    const middle = Math.floor((low + high) / 2)
    const thing = things[middle]
    if (thing !== undefined && isTrue(thing)) high = middle
    else low = middle + 1
  }
  return low
}

/** How many lines a change adds and removes. */
export const changedLines = (
  before: string,
  after: string,
): { readonly insertions: number; readonly deletions: number } => {
  const hunks = hunksOf(linesOf(before), linesOf(after))
  return {
    insertions: sum(hunks.map(({ lines }) => lines.length)),
    deletions: sum(hunks.map(({ from, to }) => to - from)),
  }
}

export const linesOf = (text: string): readonly string[] => text.match(/[^\n]*\n|[^\n]+$/g) ?? []

/** What makes one list of lines into another. Of a long part without a line to go by, all counts as changed. */
export const hunksOf = (old: readonly string[], now: readonly string[]): readonly Hunk[] => {
  const { head, gone, added } = middleOf(old, now)
  if (!gone.length && !added.length) return []
  if (Math.max(gone.length, added.length) <= MAX_ALIGNED) return aligned(head, gone, added)
  const shared = sharedLines(gone, added)
  if (!shared.length) return [{ from: head, to: head + gone.length, lines: added }]
  const hunks: Hunk[] = []
  let [from, fromNow] = [0, 0]
  for (const [place, placeNow] of [...shared, [gone.length, added.length] as const]) {
    const start = head + from
    for (const hunk of hunksOf(gone.slice(from, place), added.slice(fromNow, placeNow)))
      hunks.push({ ...hunk, from: start + hunk.from, to: start + hunk.to })
    ;[from, fromNow] = [place + 1, placeNow + 1]
  }
  return hunks
}

const aligned = (head: number, gone: readonly string[], added: readonly string[]): readonly Hunk[] => {
  const hunks: { from: number; to: number; lines: string[] }[] = []
  let place = head
  for (const { kind, thing } of align(gone, added, line => line, 'del')) {
    if (kind === 'same') place++
    else {
      const last = hunks.at(-1)
      const hunk = last?.to === place ? last : { from: place, to: place, lines: [] }
      if (hunk !== last) hunks.push(hunk)
      if (kind === 'add') hunk.lines.push(thing)
      else hunk.to = ++place
    }
  }
  return hunks
}

/** What two texts have between the lines that are the same in both at their beginning, and at their end. */
const middleOf = (old: readonly string[], now: readonly string[]) => {
  let head = 0
  while (head < old.length && head < now.length && old[head] === now[head]) head++
  let tail = 0
  const rest = Math.min(old.length, now.length) - head
  while (tail < rest && old.at(-1 - tail) === now.at(-1 - tail)) tail++
  return { head, gone: old.slice(head, old.length - tail), added: now.slice(head, now.length - tail) }
}
