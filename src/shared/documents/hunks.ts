/** How one text became another: which lines gave way to which. */
import { align, MAX_ALIGNED } from '../basics/align'
import { sum } from '../basics/lists'
import { sharedLines } from './sharedLines'

/** Some lines of the old text, from `from` up to `to`, that gave way to others. */
export type Hunk = { readonly from: number; readonly to: number; readonly lines: readonly string[] }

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

export const linesOf = (text: string): readonly string[] => text.match(/[^\n]*\n|[^\n]+$/g) ?? []

/**
 * What makes one text into another. What stands between blank lines, such as a function or a paragraph, is compared with what
 * it has become, and with nothing else that is much alike; then so are its parts.
 */
export const hunksOf = (old: Lines, now: Lines): readonly Hunk[] => {
  if (old.length === now.length && old.every((line, at) => line === now[at])) return []
  const end = { from: old.length, to: old.length, fromNow: now.length, toNow: now.length }
  let [at, atNow] = [0, 0]
  return [...pairsOf(old, now), end].flatMap(({ from, to, fromNow, toNow }) => {
    const replaced = replacedBy(old.slice(at, from), now.slice(atNow, fromNow)).map(movedBy(at))
    ;[at, atNow] = [to, toNow]
    const [some, others] = [old.slice(from, to), now.slice(fromNow, toNow)]
    const isAll = some.length === old.length && others.length === now.length
    const changes = isAll ? changesIn(some, others) : hunksOf(some, others)
    return [...replaced, ...changes.map(movedBy(from))]
  })
}

const movedBy =
  (by: number) =>
  ({ from, to, lines }: Hunk): Hunk => ({ from: from + by, to: to + by, lines })

/** Lines that have nothing in common with those in their place. Only of single ones has each become another. */
const replacedBy = (gone: Lines, added: Lines): readonly Hunk[] => {
  const place = gone.length
  if (place === added.length && areSingle(gone) && areSingle(added)) return changesIn(gone, added)
  return [
    ...(place ? [{ from: 0, to: place, lines: [] }] : []),
    ...(added.length ? [{ from: place, to: place, lines: added }] : []),
  ]
}

const areSingle = (lines: Lines): boolean =>
  lines.every((line, at) => !at || isBlank(line) || isBlank(lines[at - 1]))

type Lines = readonly string[]

/** Some lines of the old text, and what they have become. */
type Pair = { readonly from: number; readonly to: number; readonly fromNow: number; readonly toNow: number }

const pairsOf = (old: Lines, now: Lines): readonly Pair[] => {
  const [blocks, others] = [blocksOf(old), blocksOf(now)]
  if (blocks.length < 2 && others.length < 2)
    return [{ from: 0, to: old.length, fromNow: 0, toNow: now.length }]
  const common = commonLines(old, now)
  const pairs: Pair[] = []
  let [at, atNow] = [0, 0]
  const end = { from: blocks.length, to: blocks.length, lines: [] }
  for (const { from, to, lines } of [...changesIn(blocks.map(textOf), others.map(textOf)), end]) {
    // The same words may have other blank lines after them.
    for (; at < from; at++, atNow++) pairs.push(...pairOf(blocks[at], others[atNow]))
    pairs.push(...linked(blocks.slice(from, to), others.slice(atNow, atNow + lines.length), common))
    ;[at, atNow] = [to, atNow + lines.length]
  }
  return pairs
}

/** Lines that stand together, with the blank ones after them. */
type Block = { readonly at: number; readonly lines: readonly string[] }

const textOf = ({ lines }: Block): string => lines.join('').trimEnd()

const pairOf = (old?: Block, now?: Block): readonly Pair[] =>
  old && now
    ? [{ from: old.at, to: old.at + old.lines.length, fromNow: now.at, toNow: now.at + now.lines.length }]
    : []

/** Which blocks have become which: those that share what stands only once in each text. One may have become two, or two one. */
const linked = (
  some: readonly Block[],
  others: readonly Block[],
  common: ReadonlySet<string>,
): readonly Pair[] => {
  const [old, now] = [piecesOf(some, common), piecesOf(others, common)]
  const links = sharedLines(
    old.map(({ piece }) => piece),
    now.map(({ piece }) => piece),
  )
  const pairs: { -readonly [Key in keyof Pair]: Pair[Key] }[] = []
  for (const [place, placeNow] of links) {
    for (const pair of pairOf(old[place]?.block, now[placeNow]?.block)) {
      const last = pairs.at(-1)
      if (last && (pair.from < last.to || pair.fromNow < last.toNow))
        [last.to, last.toNow] = [pair.to, pair.toNow]
      else pairs.push(pair)
    }
  }
  return pairs
}

/** What tells some blocks from others: their lines, but for common ones; of a single line, such as a paragraph, its words too. */
const piecesOf = (blocks: readonly Block[], common: ReadonlySet<string>) =>
  blocks.flatMap(block => {
    const lines = block.lines.map(line => line.trim()).filter(Boolean)
    const pieces =
      lines.length === 1
        ? [...new Set(lines.flatMap(line => [line, ...line.split(/\s+/)]))]
        : lines.filter(line => !common.has(line))
    return pieces.map(piece => ({ piece, block }))
  })

const indentOf = (line: string): number => line.length - line.trimStart().length

const isBlank = (line: string | undefined): boolean => line?.trim() === ''

/** How far in the outermost lines after a blank one are. What begins further in is a part of what stands above it. */
const innerIndent = (lines: Lines): number =>
  lines.reduce(
    (least, line, at) =>
      at && isBlank(lines[at - 1]) && !isBlank(line) ? Math.min(least, indentOf(line)) : least,
    Infinity,
  )

const blocksOf = (lines: Lines): readonly Block[] => {
  const indent = innerIndent(lines)
  const starts = lines.flatMap((line, at) =>
    !at || (isBlank(lines[at - 1]) && !isBlank(line) && indentOf(line) <= indent) ? at : [],
  )
  return starts.map((at, number) => ({ at, lines: lines.slice(at, starts[number + 1]) }))
}

/** Lines that say nothing of where they stand, since one of the texts has them several times. */
const commonLines = (...texts: readonly Lines[]): ReadonlySet<string> => {
  const common = new Set<string>()
  for (const text of texts) {
    const found = new Set<string>()
    for (const line of text) {
      const words = line.trim()
      if (found.has(words)) common.add(words)
      found.add(words)
    }
  }
  return common
}

/** What makes one list into another. Of a long part without a line to go by, all counts as changed. */
const changesIn = (old: Lines, now: Lines): readonly Hunk[] => {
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
