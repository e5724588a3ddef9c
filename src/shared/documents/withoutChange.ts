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
  const isBeside = later.some(other => {
    const own = back[firstPlace(back, ({ to }) => to >= other.from)]
    return own !== undefined && own.from <= other.to
  })
  return isBeside ? undefined : withHunks(base, [...later, ...back]).join('')
}

export type TakenOut = {
  readonly text: string
  /** Others had changed the same lines, and lose that. */
  readonly clashes: boolean
  /** Others had moved some of its lines, which stay. */
  readonly isMoved: boolean
}

/**
 * The same where others may have changed the same lines as well: these become what they were before, and nothing else that
 * others wrote is lost. Nothing comes back amid lines that others have taken away.
 */
export const takeOut = (before: string, after: string, now: string): TakenOut => {
  if (now === after) return { text: before, clashes: false, isMoved: false }
  const changes = changesOf(before, after, now)
  const { base, later } = changes
  const gaps = gapsIn(changes.since)
  const back = changes.back.filter(line => {
    const gap = gaps[firstPlace(gaps, ({ to }) => to > line.from)]
    return !gap || !line.lines.length || !isAmid(gap, line, changes)
  })
  const kept = later.filter(other => {
    const line = back[firstPlace(back, ({ to }) => to > other.from)]
    return line === undefined || line.from >= other.to
  })
  return {
    text: withHunks(base, [...kept, ...back]).join(''),
    clashes: kept.length < later.length,
    isMoved: isMoved(changes, { kept, old: new Set(linesOf(before)) }),
  }
}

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
  const back = own.flatMap(hunk => byLine(base, hunk))
  const since = hunksOf(base, linesOf(now)).flatMap(hunk => byLine(base, hunk))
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

/** Whether a line would come back where more was taken away around its change than that would bring back. */
const isAmid = (gap: Gap, line: Hunk, { base, own }: Changes): boolean => {
  const isInside = line.from === line.to ? gap.from < line.from : gap.from <= line.from && line.to <= gap.to
  if (!isInside) return false
  const { from, to, lines } = own[firstPlace(own, hunk => hunk.to >= line.to)] ?? line
  const around = [...base.slice(gap.from, from), ...base.slice(to, gap.to)]
  return around.filter(text => text.trim()).length > lines.length
}

/** Whether lines that a change had brought are elsewhere now. Short ones, such as brackets, are everywhere. */
const isMoved = (
  { base, own, since }: Changes,
  { kept, old }: { readonly kept: readonly Hunk[]; readonly old: ReadonlySet<string> },
): boolean => {
  const taken = since.flatMap(({ from, to }) => {
    const hunk = own[firstPlace(own, each => each.to > from)]
    return hunk && hunk.from < to ? base.slice(Math.max(from, hunk.from), Math.min(to, hunk.to)) : []
  })
  const moved = new Set(
    taken.flatMap(line => (old.has(line) || line.trim().length < LEAST_TO_KNOW ? [] : line.trim())),
  )
  return moved.size > 0 && kept.some(({ lines }) => lines.some(line => moved.has(line.trim())))
}

/** A line this long is known again elsewhere. */
const LEAST_TO_KNOW = 8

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

/**
 * A change of some lines is one of each line. Where there are more of them before or after it, those belong together that
 * are most alike, and the others were added or taken away.
 */
const byLine = (base: readonly string[], hunk: Hunk): readonly Hunk[] => {
  const { from, to, lines } = hunk
  const old = base.slice(from, to)
  if (!old.length || (old.length !== lines.length && old.length * lines.length > MOST_PAIRS)) return [hunk]
  const isShorter = old.length < lines.length
  const [few, many] = isShorter ? [old, lines] : [lines, old]
  const places = pair(few, many)
  if (!isShorter) {
    const partners = new Map(places.map((place, at) => [place, lines.slice(at, at + 1)]))
    return old.map((_, at) => ({ from: from + at, to: from + at + 1, lines: partners.get(at) ?? [] }))
  }
  return [...places, lines.length].flatMap((place, at) => {
    const added = lines.slice((places[at - 1] ?? -1) + 1, place)
    const line = { from: from + at, to: from + at + 1, lines: lines.slice(place, place + 1) }
    return [
      ...(added.length ? [{ from: from + at, to: from + at, lines: added }] : []),
      ...(at < places.length ? [line] : []),
    ]
  })
}

/** The most pairs of lines of a change that are worth comparing. */
const MOST_PAIRS = 250_000

/** Finds a partner for each of a few lines among many, in the same order: those that are most alike. Gives their places. */
const pair = (few: readonly string[], many: readonly string[]): readonly number[] => {
  const spare = many.length - few.length
  if (!spare) return few.map((_, at) => at)
  // The most likeness from a line on, with so many passed over before it.
  const width = spare + 1
  const best = new Float64Array((few.length + 1) * width)
  const isTaken = new Uint8Array(few.length * width)
  for (let at = few.length - 1; at >= 0; at--) {
    for (let passed = spare; passed >= 0; passed--) {
      const place = at * width + passed
      const taken = likeness(few[at] ?? '', many[at + passed] ?? '') + (best[place + width] ?? 0)
      const left = passed < spare ? (best[place + 1] ?? 0) : -1
      best[place] = Math.max(taken, left)
      isTaken[place] = Number(taken >= left)
    }
  }
  let passed = 0
  return few.map((_, at) => {
    while (!isTaken[at * width + passed]) passed++
    return at + passed
  })
}

/** How much of two lines is the same at their beginning and their end, from 0 to 1. */
const likeness = (one: string, other: string): number => {
  const [a, b] = [one.trim(), other.trim()]
  const least = Math.min(a.length, b.length)
  let head = 0
  while (head < least && a[head] === b[head]) head++
  let tail = 0
  while (tail < least - head && a.at(-1 - tail) === b.at(-1 - tail)) tail++
  return (head + tail + 1) / (Math.max(a.length, b.length) + 1)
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
