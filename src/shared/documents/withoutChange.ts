/** Taking one change back out of a text that others have changed since. */
import { sum } from '../basics/lists'
import { type Hunk, hunksOf, linesOf, withHunks } from './hunks'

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
  const staysOut = new Set(
    changes.back.filter(line => {
      const gap = gaps[firstPlace(gaps, ({ to }) => to > line.from)]
      return gap && line.lines.length && isAmid(gap, line, changes)
    }),
  )
  // What the change had only moved stays where it is, if it can't go back.
  const moved = new Set(Array.from(staysOut, ({ lines }) => lines.join('')))
  const stays = own.filter(({ from, to, lines }) => !lines.length && moved.has(base.slice(from, to).join('')))
  const back = changes.back.filter(
    line => !staysOut.has(line) && !stays.some(({ from, to }) => from <= line.from && line.to <= to),
  )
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
