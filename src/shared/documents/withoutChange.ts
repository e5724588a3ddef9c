/** Taking one change back out of a text that others have changed since. */
import { sum } from '../basics/lists'
import { type Hunk, hunksOf, isWritten, linesOf, withHunks, wordsIn } from './hunks'

/**
 * What is there `now` without what made `before` into `after`. Nothing where that can't be told apart: others have changed
 * the same lines, or lines right beside them.
 */
export const withoutChange = (before: string, after: string, now: string): string | undefined => {
  if (now === after) return before
  const changes = changesOf(before, after, now)
  const { back, later } = changes
  return areBeside(later, back) ? undefined : textWith(changes, [...later, ...back])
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
  // What the change had moved stays where it is, if it can't go back.
  const stays = [...staysOut].flatMap(line => changes.moves.get(line) ?? [])
  const back = changes.back.filter(
    line => !staysOut.has(line) && !stays.some(({ gone }) => gone.from <= line.from && line.to <= gone.to),
  )
  const isLost = ({ from, to }: Hunk): boolean => {
    const line = back[firstPlace(back, each => each.to > from)]
    return line !== undefined && line.from < to
  }
  const others = [...later, ...stays.flatMap(({ inIt }) => inIt)]
  const [kept, lost] = [others.filter(other => !isLost(other)), others.filter(isLost)]
  return {
    text: textWith(changes, [...kept, ...back]),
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

type Changes = {
  readonly base: readonly string[]
  readonly endsOpen: boolean
  /** What would take a change back, whole and line by line where that can be told. */
  readonly own: readonly Hunk[]
  readonly back: readonly Hunk[]
  /** What others have done since, and what of that isn't taking the change back. */
  readonly since: readonly Hunk[]
  readonly later: readonly Hunk[]
  /** By what brings back what it had moved: what takes that away from where it is, and what others have changed in it. */
  readonly moves: ReadonlyMap<Hunk, { readonly gone: Hunk; readonly inIt: readonly Hunk[] }>
}

/** All lines end here, and the first have a blank one above them, as the others do: they may change places. */
const changesOf = (before: string, after: string, now: string): Changes => {
  const blank = after.includes('\r\n') ? '\r\n' : '\n'
  const withBlank = (text: string): Lines => [blank, ...linesOf(isOpen(text) ? text + blank : text)]
  const [old, base, latest] = [withBlank(before), withBlank(after), withBlank(now)]
  const since = hunksOf(base, latest).flatMap(byLine)
  const found = hunksOf(base, old)
  const moved = new Map(
    movesIn(found, base).map(({ gone, back }) => {
      const inIt = within(gone, since)
      return [back, { gone, inIt, back: { ...back, lines: withOthers(gone, back, inIt, base) } }]
    }),
  )
  const own = found.flatMap(hunk => {
    const back = moved.get(hunk)?.back ?? hunk
    return back.lines.length || back.from < back.to ? back : []
  })
  const back = own.flatMap(byLine)
  const done = new Set([
    ...back.map(nameOf),
    ...Array.from(moved.values(), ({ inIt }) => inIt.map(nameOf)).flat(),
  ])
  return {
    base,
    endsOpen: isOpen(isOpen(now) === isOpen(after) ? before : now),
    own,
    back,
    since,
    later: since.filter(other => !done.has(nameOf(other))),
    moves: new Map(Array.from(moved.values(), ({ back: line, ...move }) => [line, move])),
  }
}

const textWith = ({ base, endsOpen }: Changes, hunks: readonly Hunk[]): string => {
  const text = withHunks(base, hunks).join('')
  return text.replace(/^\r?\n/, '').replace(endsOpen ? /\r?\n$/ : /$/, '')
}

/** Whether a text ends within a line. */
const isOpen = (text: string): boolean => text !== '' && !text.endsWith('\n')

/** What stands elsewhere as a whole: what takes it away there, and what brings it back. */
const movesIn = (
  hunks: readonly Hunk[],
  base: Lines,
): readonly { readonly gone: Hunk; readonly back: Hunk }[] => {
  const gone = new Map(
    hunks.flatMap(hunk =>
      hunk.lines.length ? [] : [[wordsIn(base.slice(hunk.from, hunk.to)), hunk] as const],
    ),
  )
  return hunks.flatMap(back => {
    const text = wordsIn(back.lines)
    const from = back.from === back.to && text ? gone.get(text) : undefined
    gone.delete(text)
    return from ? [{ gone: from, back }] : []
  })
}

/** What others have changed in some lines, and not beside them. */
const within = ({ from, to }: Hunk, since: readonly Hunk[]): readonly Hunk[] =>
  since
    .slice(
      firstPlace(since, hunk => hunk.from >= from),
      firstPlace(since, hunk => hunk.from >= to),
    )
    .filter(hunk => hunk.to <= to && (hunk.from < hunk.to || hunk.from > from))

/** What comes back to where it was, as others have changed it since. */
const withOthers = ({ from, to }: Hunk, { lines }: Hunk, inIt: readonly Hunk[], base: Lines): Lines => {
  const changed = inIt.map(hunk => ({ ...hunk, from: hunk.from - from, to: hunk.to - from }))
  const now = withHunks(base.slice(from, to), changed)
  const start = now.findIndex(isWritten)
  return start < 0 ? [] : [...lines.slice(0, lines.findIndex(isWritten)), ...now.slice(start)]
}

type Lines = readonly string[]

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
  if (line.from < gap.from || gap.to < line.to) return false
  const { from, to } = own[firstPlace(own, hunk => hunk.to >= line.to)] ?? line
  const around = [base.slice(gap.from, from), base.slice(to, gap.to)].map(lines => lines.some(isWritten))
  return line.from === line.to ? around.every(Boolean) : around.some(Boolean)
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
