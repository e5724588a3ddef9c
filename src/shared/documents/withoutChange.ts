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
  if (now === after) return before
  const { base, back, later } = changesOf(before, after, now)
  return areBeside(later, back) ? undefined : withHunks(base, [...later, ...back]).join('')
}

export type TakenOut = {
  readonly text: string
  /** Others had changed the same lines, and lose that: so many lines of what they wrote, if any. */
  readonly clashes: boolean
  readonly lostLines: number
  /** Others wrote right beside its lines, or among them, which stays. */
  readonly isBeside: boolean
  /** Others had taken away some of its lines, maybe to put them elsewhere. */
  readonly isCut: boolean
  /** They had taken away what was around its lines as well, so what these were before doesn't come back. */
  readonly staysOut: boolean
}

/**
 * The same where others may have changed the same lines as well: these become what they were before, and nothing else that
 * others wrote is lost. Nothing comes back amid lines that others have taken away.
 */
export const takeOut = (before: string, after: string, now: string): TakenOut => {
  const nothing = { clashes: false, lostLines: 0, isBeside: false, isCut: false, staysOut: false }
  if (now === after) return { text: before, ...nothing }
  const changes = changesOf(before, after, now)
  const { base, own, since, later } = changes
  const gaps = gapsIn(since)
  const back = changes.back.filter(line => {
    const gap = gaps[firstPlace(gaps, ({ to }) => to > line.from)]
    return !gap || !line.lines.length || !isAmid(gap, line, changes)
  })
  const isLost = ({ from, to }: Hunk): boolean => {
    const line = back[firstPlace(back, each => each.to > from)]
    return line !== undefined && line.from < to
  }
  const [kept, lost] = [later.filter(other => !isLost(other)), later.filter(isLost)]
  return {
    text: withHunks(base, [...kept, ...back]).join(''),
    clashes: lost.length > 0,
    lostLines: sum(lost.map(({ lines }) => lines.length)),
    isBeside: areBeside(kept, back),
    isCut: own.some(({ from, to }) => {
      const gap = gaps[firstPlace(gaps, each => each.to > from)]
      return gap && base.slice(Math.max(gap.from, from), Math.min(gap.to, to)).some(isWritten)
    }),
    staysOut: back.length < changes.back.length,
  }
}

/** Whether some changes are in the same lines as others, or right beside them. */
const areBeside = (some: readonly Hunk[], others: readonly Hunk[]): boolean =>
  some.some(({ from, to }) => {
    const other = others[firstPlace(others, each => each.to >= from)]
    return other !== undefined && other.from <= to
  })

const isWritten = (line: string): boolean => line.trim() !== ''

type Changes = {
  readonly base: readonly string[]
  /** What would take a change back, whole and line by line where that can be told. */
  readonly own: readonly Hunk[]
  readonly back: readonly Hunk[]
  /** What others have done since, and what of that isn't taking the change back. */
  readonly since: readonly Hunk[]
  readonly later: readonly Hunk[]
}

const changesOf = (before: string, after: string, now: string): Changes => {
  const base = linesOf(after)
  const own = hunksOf(base, linesOf(before))
  const back = own.flatMap(byLine)
  const since = hunksOf(base, linesOf(now)).flatMap(byLine)
  const done = new Set(back.map(nameOf))
  return { base, own, back, since, later: since.filter(other => !done.has(nameOf(other))) }
}

type Gap = Omit<Hunk, 'lines'>

/** Where others took lines away, and put nothing in their place. */
const gapsIn = (hunks: readonly Hunk[]): readonly Gap[] => {
  const gaps: { from: number; to: number }[] = []
  for (const { from, to, lines } of hunks) {
    if (lines.length || from === to) continue
    const last = gaps.at(-1)
    if (last?.to === from) last.to = to
    else gaps.push({ from, to })
  }
  return gaps
}

/** Whether a line would come back where others took away what was around its change as well. */
const isAmid = (gap: Gap, line: Hunk, { base, own }: Changes): boolean => {
  const isInside = line.from === line.to ? gap.from < line.from : gap.from <= line.from && line.to <= gap.to
  if (!isInside) return false
  const { from, to } = own[firstPlace(own, hunk => hunk.to >= line.to)] ?? line
  return [...base.slice(gap.from, from), ...base.slice(to, gap.to)].some(isWritten)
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
