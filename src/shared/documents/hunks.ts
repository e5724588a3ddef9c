/** How one text became another: which lines gave way to which. */
import { align, MAX_ALIGNED } from '../basics/align'
import { sum } from '../basics/lists'
import { sharedLines } from './sharedLines'

/** Some lines of the old text, from `from` up to `to`, that gave way to others. */
type Hunk = { readonly from: number; readonly to: number; readonly lines: readonly string[] }

/** How many lines a change adds and removes. */
export const changedLines = (
  before: string,
  after: string,
): { readonly insertions: number; readonly deletions: number } => {
  const hunks = changesIn(linesOf(before), linesOf(after))
  return {
    insertions: sum(hunks.map(({ lines }) => lines.length)),
    deletions: sum(hunks.map(({ from, to }) => to - from)),
  }
}

const linesOf = (text: string): Lines => text.match(/[^\n]*\n|[^\n]+$/g) ?? []

type Lines = readonly string[]

/** What makes one list into another. Of a long part without a line to go by, all counts as changed. */
export const changesIn = (old: Lines, now: Lines): readonly Hunk[] => {
  let next: Hunk | undefined
  const hunks = differences(old, now).toReversed()
  // Two of them never touch, or they would be one.
  return hunks.map(hunk => (next = slideDown(old, hunk, next && next.from - 1))).toReversed()
}

/**
 * Where lines come or go beside equal ones, such as a function with its closing bracket beside another one's, it can't be
 * told which they are. Always the last ones count, so that two comparisons with one text mean the same.
 */
const slideDown = (old: readonly string[], hunk: Hunk, end = old.length): Hunk => {
  const { from, to, lines } = hunk
  if (from !== to && lines.length) return hunk
  const moving = lines.length ? lines : old.slice(from, to)
  const isNext = (at: number): boolean => old[to + at] === (moving[at] ?? old[to + at - moving.length])
  let by = 0
  while (to + by < end && isNext(by)) by++
  const moved = lines.length ? [...lines, ...old.slice(to, to + by)].slice(-lines.length) : lines
  return { from: from + by, to: to + by, lines: moved }
}

const differences = (old: readonly string[], now: readonly string[]): readonly Hunk[] => {
  const { head, gone, added } = middleOf(old, now)
  if (!gone.length && !added.length) return []
  if (Math.max(gone.length, added.length) <= MAX_ALIGNED) return aligned(head, gone, added)
  const shared = sharedLines(gone, added)
  if (!shared.length) return [{ from: head, to: head + gone.length, lines: added }]
  const hunks: Hunk[] = []
  let [from, fromNow] = [0, 0]
  for (const [place, placeNow] of [...shared, [gone.length, added.length] as const]) {
    const start = head + from
    for (const hunk of differences(gone.slice(from, place), added.slice(fromNow, placeNow)))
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
