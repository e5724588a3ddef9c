/** What stays staged of a file's text when a turn that changed the file is undone. */
import { type Hunk, hunksOf, linesOf, withHunks } from '../../shared/documents/hunks'

export type Texts = {
  readonly staged: string
  /** What is on disk before the undo and after it, as git would store it. */
  readonly before: string
  readonly after: string
  /** What the undone turn found on disk and left there, and what was staged at its end. Nothing where that isn't known. */
  readonly turn?:
    { readonly found: string; readonly left: string; readonly staged?: string | undefined } | undefined
  /** What the last commit has of it, and what was staged before the turn, if anything. */
  readonly committed?: string | undefined
  readonly earlier?: string | undefined
}

/**
 * The staged text without the turn's own change, which is taken out of it as it is out of the file. What else is staged
 * stays. Nothing comes in that is neither on disk nor committed.
 */
export const stagedWithoutUndone = (texts: Texts): string => {
  // A photo has no lines.
  const isWhole = [texts.staged, texts.before, texts.after].some(text => text.includes('\0'))
  const split = (text: string): Lines => (isWhole ? [text] : linesOf(text))
  const after = split(texts.after)
  const committed = split(texts.committed ?? '')
  const known = [texts.committed, texts.earlier].flatMap(text => (text === undefined ? [] : [split(text)]))
  const allowed = new Set([...after, ...committed])
  let [staged, disk] = [split(texts.staged), split(texts.before)]
  for (const change of changesOf(texts, { split, known })) {
    staged = withoutStaged(staged, change, { known, allowed })
    disk = withoutStaged(disk, change, { known: [], allowed })
  }
  // The undo may also take away what the person has made of the turn's lines.
  return (isSame(staged, disk) ? after : staged).join('')
}

type Lines = readonly string[]

type Change = { readonly from: Lines; readonly to: Lines }

/** What is to be taken out: from what the turn left, to what there would be without it. */
const changesOf = (
  { before, after, turn }: Texts,
  { split, known }: { readonly split: (text: string) => Lines; readonly known: readonly Lines[] },
): readonly Change[] => {
  if (!turn) return [{ from: split(before), to: split(after) }]
  const to = split(turn.found)
  const onDisk = { from: split(turn.left), to }
  if (turn.staged === undefined) return [onDisk]
  // It may have staged a draft that it has replaced on disk since.
  const from = split(turn.staged)
  return [{ from, to: withoutStaged(from, { from, to }, { known }) }, onDisk]
}

/**
 * Some lines without a change that may be in them in part, and among others. What git had already isn't the change's, and
 * only what is allowed comes back.
 */
const withoutStaged = (
  lines: Lines,
  { from, to }: Change,
  { known, allowed }: { readonly known: readonly Lines[]; readonly allowed?: ReadonlySet<string> },
): Lines => {
  const places = placesIn(from, lines)
  const news = known.map(text => hunksOf(lines, text))
  const isNew = (start: number, end: number): boolean =>
    news.every(hunks => hunks.some(hunk => hunk.from < end && start < hunk.to))
  const isLost = (start: number, end: number): boolean =>
    news.every(hunks => hunks.some(hunk => hunk.lines.length && hunk.from <= end && start <= hunk.to))

  const edits = hunksOf(from, to).flatMap((hunk): readonly Hunk[] => {
    const own = places.slice(hunk.from, hunk.to).filter(place => place !== undefined)
    const start = (nearest(places, hunk.from - 1, -1) ?? -1) + 1
    const end = nearest(places, hunk.to, 1) ?? lines.length
    const size = hunk.to - hunk.from
    // Line for line, so that one can be taken back alone.
    if (size === hunk.lines.length && size === end - start)
      return hunk.lines.flatMap((line, at) => {
        const place = places[hunk.from + at]
        return place !== undefined && isNew(place, place + 1)
          ? [{ from: place, to: place + 1, lines: [line] }]
          : []
      })
    const [first, last] = [own[0], own.at(-1)]
    if (first === undefined || last === undefined) {
      // Others have put their own lines there.
      if ((size && start < end) || !isLost(start, end)) return []
    } else if (!isNew(first, last + 1)) return []
    return [
      ...broughtBack(hunk.lines, { there: lines.slice(start, end), start, place: first ?? end }),
      ...own.map(place => ({ from: place, to: place + 1, lines: [] })),
    ]
  })

  return withHunks(
    lines,
    edits.map(edit => ({ ...edit, lines: edit.lines.filter(line => allowed?.has(line) ?? true) })),
  )
}

/** Lines that come back among those from `start` on, each before the next one that is there already. */
const broughtBack = (
  back: Lines,
  { there, start, place }: { readonly there: Lines; readonly start: number; readonly place: number },
): readonly Hunk[] => {
  let at = Math.max(place, start + there.findLastIndex(line => back.includes(line)) + 1)
  const hunks = back.toReversed().flatMap(line => {
    const found = there.indexOf(line)
    if (found >= 0) at = start + found
    return found >= 0 ? [] : [{ from: at, to: at, lines: [line] }]
  })
  return hunks.toReversed()
}

/** Where each line of a text is in another one, if it is. */
type Places = readonly (number | undefined)[]

const placesIn = (text: Lines, other: Lines): Places => {
  const places: (number | undefined)[] = text.map((_, at) => at)
  let shift = 0
  let at = 0
  for (const { from, to, lines } of [
    ...hunksOf(text, other),
    { from: text.length, to: text.length, lines: [] },
  ]) {
    for (; at < from; at++) places[at] = at + shift
    places.fill(undefined, from, to)
    at = to
    shift += lines.length - (to - from)
  }
  return places
}

/** The place of the first line that is in the other text, going up or down from one. */
const nearest = (places: Places, from: number, step: 1 | -1): number | undefined => {
  let at = from
  while (at >= 0 && at < places.length && places[at] === undefined) at += step
  return places[at]
}

const isSame = (one: Lines, other: Lines): boolean => one.join('') === other.join('')
