/** Brings what was changed in a text apart into what the others made of it meanwhile. */
import { changesIn } from './hunks'

/** Lines or words, each with the white space behind it. */
type Pieces = readonly string[]

/**
 * Takes both sides' changes of the old text, line by line, and what both did alike once. Where each wrote lines of its own
 * at the same place, theirs stand before ours. A line that one side took out while the other changed it stays. Only of a line
 * that both changed, the words are joined. White space at the end stays as theirs is.
 */
export const mergeTexts = (old: string, ours: string, theirs: string): string =>
  merged(old, ours, theirs, joinedWords)

/** The same for texts that nobody types together: of a line that both changed, both stay whole. */
export const mergeLines = (old: string, ours: string, theirs: string): string =>
  merged(old, ours, theirs, oneBehindOther)

/** What becomes of pieces that both sides wrote or changed. */
type Join = (ours: Pieces, theirs: Pieces, old: Pieces) => Pieces

const merged = (old: string, ours: string, theirs: string, join: Join): string => {
  const linesIn = (text: string): Pieces => text.trimEnd().split(/(?<=\n)(?=[^\S\n]*\S)/)
  const lines = joined(linesIn(old), linesIn(ours), linesIn(theirs), join, bothListed)
  return inOne(lines, '\n') + theirs.slice(theirs.trimEnd().length)
}

/** Marks the full stop or comma behind a word, which counts as a word of its own: others may go on between the two. */
const SIGN = '\uFFFF'

const joinedWords: Join = (ours, theirs, old) => {
  const wordsIn = (lines: Pieces): Pieces =>
    lines.flatMap(line =>
      line.replace(/(?<=[^\s.,;:!?])[.,;:!?]+(?=\s|$)/g, ` ${SIGN}$&`).split(/(?<=\s)(?=\S)/),
    )
  const words = joined(wordsIn(old), wordsIn(ours), wordsIn(theirs), oneBehindOther, oneBehindOther)
  return [inOne(words, ' ').replace(/\s*\uFFFF/g, '')]
}

const oneBehindOther: Join = (ours, theirs) => [...theirs, ...ours]

/** `join` is for a piece that both changed, `add` for what both wrote at one place. */
const joined = (old: Pieces, ours: Pieces, theirs: Pieces, join: Join, add: Join): Pieces => {
  const [mine, other] = [changesOf(old, ours), changesOf(old, theirs)]
  const pieces = old.map((piece, at) => joinedPiece(piece, mine.left[at], other.left[at], join))
  return [...pieces, []].flatMap((piece, at) => [
    ...eitherOr(mine.added.get(at) ?? [], other.added.get(at) ?? [], [], add),
    ...piece,
  ])
}

const joinedPiece = (
  old: string,
  ours: string | undefined,
  theirs: string | undefined,
  join: Join,
): Pieces => {
  const either = ours ?? theirs
  if (either === undefined) return []
  if (ours === undefined || theirs === undefined) return bare(either) === bare(old) ? [] : [either]
  const [was, own, others] = [bare(old), bare(ours), bare(theirs)]
  const [space, ownSpace, theirSpace] = [old, ours, theirs].map(piece => piece.slice(bare(piece).length))
  // The last piece has none, which says nothing of what follows it now.
  const behind = (ownSpace !== space && ownSpace) || theirSpace || ownSpace || ''
  const now = own === was ? [others] : others === was ? [own] : eitherOr([own], [others], [was], join)
  return now.map(piece => piece + behind)
}

/** One side may only have heard more of what both have. */
const eitherOr = (ours: Pieces, theirs: Pieces, old: Pieces, join: Join): Pieces => {
  const [own, others] = [bare(ours.join('')), bare(theirs.join(''))]
  return others.startsWith(own) ? theirs : own.startsWith(others) ? ours : join(ours, theirs, old)
}

/** Two additions with the lines that both have only once. */
const bothListed: Join = (ours, theirs) => {
  const { added } = changesOf(ours, theirs, () => false)
  return [...ours.map(line => [line]), []].flatMap((line, at) => [...(added.get(at) ?? []), ...line])
}

const bare = (piece: string): string => piece.trimEnd()

/** Pieces as a text, with the same white space behind those that were the last of theirs as behind the one before. */
const inOne = (pieces: Pieces, gap: string): string => {
  let space = gap
  const whole = pieces.map(piece => {
    space = piece.slice(bare(piece).length) || space
    return bare(piece) + space
  })
  return whole.join('').trimEnd()
}

/**
 * What is left of each old piece, and what is new before each. Where as many lines gave way to as many others, and each shares
 * a word with its own, they are the same lines, changed.
 */
const changesOf = (old: Pieces, now: Pieces, isSame = hasWordOf) => {
  const left: (readonly (string | undefined)[])[] = []
  const added = new Map<number, Pieces>()
  let [at, next] = [0, 0]
  const take = (count: number): Pieces => now.slice(next, (next += count))
  for (const { from, to, lines } of changesIn(old.map(bare), now.map(bare))) {
    left.push(take(from - at))
    const [gone, news] = [old.slice(from, to), take(lines.length)]
    const isChanged = news.length === gone.length && news.every((piece, at) => isSame(piece, gone[at] ?? ''))
    left.push(isChanged ? news : gone.map(() => undefined))
    if (!isChanged) added.set(from, news)
    at = to
  }
  return { left: [...left, now.slice(next)].flat(), added }
}

const hasWordOf = (now: string, old: string): boolean =>
  isWord(commonText(old.toLowerCase(), now.toLowerCase()))

/** The words that two texts share, for when nobody knows what both were made from. */
export const commonText = (one: string, other: string): string => {
  const words = wordsOf(one)
  const gone = changedIn(words, wordsOf(other))
  return words.filter((_, at) => !gone.has(at)).join('')
}

/**
 * The old text for when the others may have heard some of ours already: what is new in `heard` and in theirs too is the
 * same, so it is new to neither. Unless most of it is there, a word in both is only one that both used.
 */
export const withHeard = (old: string, heard: string, theirs: string): string => {
  const words = wordsOf(heard)
  const added = changedIn(words, wordsOf(old))
  const missing = changedIn(words, wordsOf(theirs))
  const news = [...added].filter(at => isWord(words[at] ?? ''))
  if (news.filter(at => missing.has(at)).length > news.length / 3) return old
  const known = words.filter((_, at) => !added.has(at) || !missing.has(at)).join('')
  return mergeTexts(commonText(heard, old), old, known)
}

const wordsOf = (text: string): Pieces => text.match(/\n|[^\S\n]+|\S+/g) ?? []

/** A list has the same sign before each of its lines. */
const isWord = (text: string): boolean => /[\p{L}\p{N}]/u.test(text)

/** The places of the words that another text has no longer. */
const changedIn = (words: Pieces, now: Pieces): ReadonlySet<number> =>
  new Set(
    changesIn(words, now).flatMap(({ from, to }) => Array.from({ length: to - from }, (_, at) => from + at)),
  )
