/** Brings what was changed in a text apart into what the others made of it meanwhile. */
import { align, type Aligned, type ChangeKind, MAX_ALIGNED } from '../basics/align'
import { sharedLines } from './sharedLines'

type Pieces = readonly string[]

/**
 * Takes both sides' changes of the old text, word by word. What both did alike is done once. Where each wrote something
 * of its own at the same place, theirs stands before ours. A line that one side took out while the other wrote in it
 * stays. White space at the end stays as theirs is.
 */
export const mergeTexts = (old: string, ours: string, theirs: string): string =>
  merged(old, ours, theirs, false)

/** The same line by line, for texts that nobody types together: of a line that both changed, both stay whole. */
export const mergeLines = (old: string, ours: string, theirs: string): string =>
  merged(old, ours, theirs, isShort(wholeLinesOf(old + ours), wholeLinesOf(theirs)))

const merged = (old: string, ours: string, theirs: string, isByLine: boolean): string => {
  const piecesOf = isByLine ? wholeLinesOf : wordsOf
  const words = piecesOf(old.trimEnd())
  const mine = changesOf(words, piecesOf(ours.trimEnd()))
  const other = changesOf(words, piecesOf(theirs.trimEnd()))
  const [stayMine, stayOther] = [writtenIn(words, other, mine), writtenIn(words, mine, other)]
  const isGone = (at: number): boolean =>
    (mine.gone.has(at) && !stayOther.has(at)) || (other.gone.has(at) && !stayMine.has(at))
  const pieces = [...words, ''].flatMap((word, at) => {
    const [own, others] = [mine.added.get(at) ?? '', other.added.get(at) ?? '']
    const isInLine = (at > 0 && words[at - 1] !== '\n') || isWord(word)
    const added = isByLine ? bothListed(own, others) : bothAdded(own, others, isInLine)
    return isGone(at) ? [added] : [added, word]
  })
  return inOne(pieces, isByLine ? '\n' : ' ').trimEnd() + theirs.slice(theirs.trimEnd().length)
}

/**
 * One text of many pieces, with a gap where what stood between two of them has gone with others. It is put together at
 * once: to look at the end of a long text that still grows takes as long as copying it.
 */
const inOne = (pieces: Pieces, gap = ' '): string => {
  const told = pieces.filter(piece => piece !== '')
  const isApart = (at: number): boolean => /^\S\S$/.test(`${told[at - 1]?.at(-1)}${told[at]?.[0]}`)
  return told.map((piece, at) => (at > 0 && isApart(at) ? gap + piece : piece)).join('')
}

/** The words that two texts share, for when nobody knows what both were made from. */
export const commonText = (one: string, other: string): string => {
  const words = wordsOf(one)
  const { gone } = changesOf(words, wordsOf(other))
  return words.filter((_, at) => !gone.has(at)).join('')
}

/**
 * The old text for when the others may have heard some of ours already: what is new in `heard` and in theirs too is the
 * same, so it is new to neither. Unless most of it is there, a word in both is only one that both used.
 */
export const withHeard = (old: string, heard: string, theirs: string): string => {
  const words = wordsOf(heard)
  const { gone: added } = changesOf(words, wordsOf(old))
  const { gone: missing } = changesOf(words, wordsOf(theirs))
  const news = [...added].filter(at => isWord(words[at] ?? ''))
  if (news.filter(at => missing.has(at)).length > news.length / 3) return old
  const known = words.filter((_, at) => !added.has(at) || !missing.has(at)).join('')
  return mergeTexts(commonText(heard, old), old, known)
}

const wordsOf = (text: string): Pieces => text.match(/\n|[^\S\n]+|\S+/g) ?? []

const wholeLinesOf = (text: string): Pieces => text.match(/\n|[^\n]+/g) ?? []

/** A list has the same sign before each of its lines. */
const isWord = (piece: string): boolean => /[\p{L}\p{N}]/u.test(piece)

/**
 * A word with a blank before it may count as one with a blank behind it. What follows a change is looked at too, so that
 * it is the same change whatever else differs.
 */
const NEAR = 20

/** The places of the old words that are gone, and what is new before each place. */
const changesOf = (old: Pieces, now: Pieces) => {
  const head = sameFromStart(old, now)
  const same = sameFromStart(old.slice(head).toReversed(), now.slice(head).toReversed())
  const tail = Math.max(0, same - NEAR)
  const [before, after] = [old.slice(head, old.length - tail), now.slice(head, now.length - tail)]

  const gone = new Set<number>()
  const added = new Map<number, string>()
  let place = head
  for (const { kind, thing } of compared(before, after)) {
    if (kind === 'add') added.set(place, (added.get(place) ?? '') + thing)
    else {
      if (kind === 'del') gone.add(place)
      place += 1
    }
  }
  const whole = wholeAdditions(old, gone, added)
  return { gone: wholeLines(old, gone, whole), added: whole }
}

/** In a list, "tea" and the sign of the next line may as well be new as the line "- tea" before that. It is the line. */
const wholeAdditions = (
  old: Pieces,
  gone: ReadonlySet<number>,
  added: ReadonlyMap<number, string>,
): ReadonlyMap<number, string> =>
  new Map(
    Array.from(added, ([place, text]) => {
      const start = text.lastIndexOf('\n') + 1
      const sign = text.slice(start)
      let from = place
      while (from > 0 && old[from - 1] !== '\n' && !gone.has(from - 1) && !added.has(from - 1)) from -= 1
      const isLine = start > 0 && sign !== '' && old.slice(from, place).join('') === sign
      return isLine ? [from, sign + text.slice(0, start)] : [place, text]
    }),
  )

/** Without "- tea", a list may as well lack the words "tea" and the sign of the next line. It is the line that went. */
const wholeLines = (
  old: Pieces,
  gone: ReadonlySet<number>,
  added: ReadonlyMap<number, string>,
): ReadonlySet<number> => {
  const whole = new Set(gone)
  for (const first of gone) {
    if (gone.has(first - 1)) continue
    let end = first + 1
    while (gone.has(end)) end += 1
    let by = 0
    const isFree = (at: number): boolean => at >= 0 && !gone.has(at) && !added.has(at + 1)
    const isLineStart = (): boolean => first === by || old[first - by - 1] === '\n'
    while (!isLineStart() && isFree(first - by - 1) && old[first - by - 1] === old[end - by - 1]) by += 1
    if (!by || !isLineStart() || added.has(end)) continue
    for (let at = 1; at <= by; at++) {
      whole.delete(end - at)
      whole.add(first - at)
    }
  }
  return whole
}

type Changes = ReturnType<typeof changesOf>

/**
 * The places of lines that one side took out and the other wrote in, with the line ends that part them from the rest.
 * Without its line, what was written there would run into the next one, and make no sense.
 */
const writtenIn = (words: Pieces, { gone, added }: Changes, writer: Changes): ReadonlySet<number> => {
  const stay = new Set<number>()
  const stayAll = (from: number, step: 1 | -1, isPart: (word: string | undefined) => boolean): void => {
    for (let at = from; isPart(words[at]); at += step) stay.add(at)
  }
  const isLineEnd = (word: string | undefined): boolean => word === '\n'
  /** What is left next to a place once the one side has taken out what it did. */
  const leftFrom = (from: number, step: 1 | -1): string | undefined => {
    let at = from
    while (gone.has(at)) at += step
    return words[at]
  }
  for (const [place, text] of writer.added) {
    // Behind a line's last word, or before its first.
    const isBehind = !isLineEnd(words[place - 1]) && isWord(text.split('\n', 1)[0] ?? '')
    const isBefore = !isLineEnd(words[place]) && isWord(text.slice(text.lastIndexOf('\n') + 1))
    if (!isBehind && !isBefore) continue
    let start = place
    let end = place
    while (start > 0 && !isLineEnd(words[start - 1])) start -= 1
    while (end < words.length && !isLineEnd(words[end])) end += 1
    const places = Array.from({ length: end - start }, (_, at) => start + at)
    if (!places.length || !places.every(at => gone.has(at)) || [...places, end].some(at => added.has(at)))
      continue
    for (const at of places) stay.add(at)
    if (start > 0 && !isLineEnd(leftFrom(start - 1, -1))) stayAll(start - 1, -1, isLineEnd)
    if (end < words.length && !isLineEnd(leftFrom(end, 1))) stayAll(end, 1, isLineEnd)
  }
  return stay
}

/** What became of each word. In a long text, words are looked at only where lines differ. */
const compared = (old: Pieces, now: Pieces): readonly Aligned<string>[] => {
  if (isShort(old, now)) return together(old, now, 'add')
  const [before, after] = [linesOf(old.join('')), linesOf(now.join(''))]
  if (!isShort(before, after)) return comparedInParts(before, after)
  const changes: (readonly Aligned<string>[])[] = []
  let gone: Pieces = []
  let added: Pieces = []
  for (const { kind, thing } of align(before, after, line => line, 'add')) {
    const words = wordsOf(thing)
    if (kind === 'del') gone = [...gone, ...words]
    else if (kind === 'add') added = [...added, ...words]
    else {
      changes.push(
        together(gone, added, 'add'),
        words.map(word => ({ kind, thing: word })),
      )
      gone = []
      added = []
    }
  }
  return [...changes, together(gone, added, 'add')].flat()
}

/** A book is compared from one line to the next that both have, and have only once. */
const comparedInParts = (before: Pieces, after: Pieces): readonly Aligned<string>[] => {
  const shared = sharedLines(before, after)
  if (!shared.length) return together(before.flatMap(wordsOf), after.flatMap(wordsOf), 'add')
  let [old, now] = [0, 0]
  const parts = [...shared, [before.length, after.length] as const].map(([nextOld, nextNow]) => {
    const [was, is] = [before.slice(old, nextOld).join(''), after.slice(now, nextNow).join('')]
    const part = was === is ? same(is) : compared(wordsOf(was), wordsOf(is))
    old = nextOld + 1
    now = nextNow + 1
    return [...part, ...same(after[nextNow] ?? '')]
  })
  return parts.flat()
}

const same = (text: string): readonly Aligned<string>[] =>
  wordsOf(text).map(thing => ({ kind: 'same', thing }))

/** Two lists with what they share only once, or one behind the other when they are long. */
const together = (
  old: Pieces,
  now: Pieces,
  first: 'del' | 'add',
  keyOf = (piece: string): string => piece,
): readonly Aligned<string>[] => {
  if (isShort(old, now)) return align(old, now, keyOf, first)
  const gone = old.map(thing => ({ kind: 'del', thing }) as const)
  const added = now.map(thing => ({ kind: 'add', thing }) as const)
  return first === 'del' ? [...gone, ...added] : [...added, ...gone]
}

/** To align two lists is work that grows with the product of their lengths. */
const isShort = (one: Pieces, other: Pieces): boolean => Math.max(one.length, other.length) <= MAX_ALIGNED

const sameFromStart = (a: Pieces, b: Pieces): number => {
  const end = a.findIndex((word, at) => word !== b[at])
  return end < 0 ? a.length : end
}

/** What both wrote at one place: how each goes on with the line there, and then lines of their own, which stay whole. */
const bothAdded = (ours: string, theirs: string, isInLine: boolean): string => {
  if (theirs.startsWith(ours)) return theirs
  if (ours.startsWith(theirs)) return ours
  const lineEnd = (text: string): number => (isInLine && !text.endsWith('\n') ? `${text}\n`.indexOf('\n') : 0)
  const [mine, other] = [lineEnd(ours), lineEnd(theirs)]
  const inLine = bothSaid(ours.slice(0, mine), theirs.slice(0, other))
  return inOne([inLine, bothListed(ours.slice(mine), theirs.slice(other))], '\n')
}

const bothSaid = (ours: string, theirs: string): string => {
  if (isPartOf(ours, theirs) || hasAll(theirs, ours, wordsOf)) return theirs
  if (isPartOf(theirs, ours) || hasAll(ours, theirs, wordsOf)) return ours
  const words = together(wordsOf(theirs), wordsOf(ours), 'del')
  return isMostlySame(words) ? inOne(words.map(({ thing }) => thing)) : inOne([theirs, ours])
}

/** Two lines that are much alike are two all the same: "- Never run the till open" and "- Never run the oven open". */
const bothListed = (ours: string, theirs: string): string => {
  if (!ours || !theirs) return ours || theirs
  if (hasAll(theirs, ours, wholeLinesOf)) return theirs
  if (hasAll(ours, theirs, wholeLinesOf)) return ours
  const lines = together(linesOf(ours), linesOf(theirs), 'add', line => line.trimEnd())
  return inOne(
    lines.map(({ thing }) => thing),
    '\n',
  )
}

/** Whether two additions are one that each side has heard another part of. */
const isMostlySame = (words: readonly Aligned<string>[]): boolean => {
  const countOf = (kind: ChangeKind): number =>
    words.filter(word => word.kind === kind && isWord(word.thing)).length
  const [same, left] = [countOf('same'), Math.min(countOf('add'), countOf('del'))]
  return same > 1 && same >= 2 * left
}

/** One of them has only heard more of what both have. */
const isPartOf = (part: string, whole: string): boolean => whole.startsWith(part) || whole.endsWith(part)

/** Whether every piece of one is in the other too, wherever it stands there. A single one may be there by chance. */
const hasAll = (whole: string, part: string, piecesOf: (text: string) => Pieces): boolean => {
  const left = new Map<string, number>()
  const count = (text: string, by: number): Pieces => {
    const pieces = piecesOf(text).filter(isWord)
    for (const piece of pieces) left.set(piece, (left.get(piece) ?? 0) + by)
    return pieces
  }
  count(whole, 1)
  const pieces = count(part, -1)
  return pieces.length > 1 && pieces.every(piece => (left.get(piece) ?? 0) >= 0)
}

/** Each with the line ends behind it. */
const linesOf = (text: string): Pieces => text.split(/(?<=\n)(?!\n)/)
