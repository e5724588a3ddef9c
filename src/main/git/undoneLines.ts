/** What stays staged of a file's text when an undo changes that file on disk. */
import { type Hunk, hunksOf, linesOf } from '../../shared/documents/withoutChange'

type Texts = {
  readonly staged: string
  /** What is on disk before the undo and after it, as git would store it. */
  readonly before: string
  readonly after: string
  /** What the undone turn left on disk, where that is known. */
  readonly left: string | undefined
  /** What git had of it otherwise than through the turn: staged before that, and in the last commit. */
  readonly known: readonly string[]
}

/**
 * The staged text with the same change that the undo made on disk. Nothing comes in that is neither staged nor on disk.
 * Lines that are staged otherwise than on disk stay, unless the turn may have written them. Nothing for texts that are too
 * long to compare.
 */
export const stagedWithoutUndone = ({ staged, before, after, left, known }: Texts): string | undefined => {
  // A photo has no lines.
  const isWhole = [staged, before, after].some(text => text.includes('\0'))
  const split = (text: string): readonly string[] => (isWhole ? [text] : linesOf(text))
  const [base, now] = [split(before), split(staged)]
  const undone = hunksOf(base, split(after))
  const others = hunksOf(base, now)
  const since = left === undefined ? [] : hunksOf(base, split(left))
  const sinceKnown = known.flatMap(text => {
    const hunks = hunksOf(now, split(text))
    return hunks ? [hunks] : []
  })
  if (!undone || !others || !since || sinceKnown.length < known.length)
    return staged === before ? after : undefined

  const lines: string[] = []
  let at = 0
  /** How much further down a line is in the staged text. */
  let shift = 0
  for (const { from, to, back, other } of placesOf(undone, others)) {
    const instead = withHunks(base, { from, to }, other)
    const place = { from: from + shift, to: from + shift + instead.length }
    shift += instead.length - (to - from)
    const isNear = back.length ? belongTogether : meet
    const isKnown = sinceKnown.some(hunks => !hunks.some(hunk => isNear(hunk, place)))
    // The person has staged it since the turn, and changed it on disk once more.
    const isOwn = !back.length && since.some(hunk => hunk.from <= to && from <= hunk.to)
    lines.push(...base.slice(at, from), ...(isKnown || isOwn ? instead : withHunks(base, { from, to }, back)))
    at = to
  }
  return [...lines, ...base.slice(at)].join('')
}

type Lines = Pick<Hunk, 'from' | 'to'>

const meet = (a: Lines, b: Lines): boolean =>
  (a.from < b.to && b.from < a.to) || (a.from === b.from && a.to === b.to)

/** Beside lines that only one side has, the other side's can't be told apart from them. */
const belongTogether = (a: Lines, b: Lines): boolean =>
  meet(a, b) || ((a.from === a.to || b.from === b.to) && a.from <= b.to && b.from <= a.to)

type Place = Lines & { readonly back: readonly Hunk[]; readonly other: readonly Hunk[] }

/** Where the two texts differ from what was on disk, from the top down. */
const placesOf = (undone: readonly Hunk[], others: readonly Hunk[]): readonly Place[] => {
  const places: Place[] = []
  const each = [
    ...undone.map((hunk): Place => ({ ...hunk, back: [hunk], other: [] })),
    ...others.map((hunk): Place => ({ ...hunk, back: [], other: [hunk] })),
  ]
  for (const next of each.toSorted((a, b) => a.from - b.from || a.to - b.to)) {
    const last = places.at(-1)
    if (!last || !belongTogether(last, next)) places.push(next)
    else
      places[places.length - 1] = {
        from: last.from,
        to: Math.max(last.to, next.to),
        back: [...last.back, ...next.back],
        other: [...last.other, ...next.other],
      }
  }
  return places
}

/** Some lines after the changes in them. */
const withHunks = (base: readonly string[], place: Lines, hunks: readonly Hunk[]): readonly string[] => {
  const lines = base.slice(place.from, place.to)
  for (const { from, to, lines: instead } of hunks.toReversed())
    lines.splice(from - place.from, to - from, ...instead)
  return lines
}
