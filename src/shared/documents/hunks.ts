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

/** Some lines without the blank ones around them. */
export const wordsIn = (lines: readonly string[]): string =>
  lines
    .join('')
    .replace(/^\s*\n/, '')
    .trimEnd()

export const linesOf = (text: string): readonly string[] => text.match(/[^\n]*\n|[^\n]+$/g) ?? []

/**
 * What makes one text into another. What stands between blank lines, such as a function or a paragraph, is compared with what
 * it has become, and with nothing else that is much alike; then so are its parts. They come and go one by one.
 */
export const hunksOf = (old: Lines, now: Lines): readonly Hunk[] => {
  if (old.length === now.length && old.every((line, at) => line === now[at])) return []
  return pairsOf(old, now).flatMap(({ at, gone, lines }) => {
    if (!gone.length && !lines.length) return []
    if (!gone.length || !lines.length) return [{ from: at, to: at + gone.length, lines }]
    const isAll = gone.length === old.length && lines.length === now.length
    const hunks = isAll ? changesIn(gone, lines) : hunksOf(gone, lines)
    return hunks.map(hunk => ({ ...hunk, from: at + hunk.from, to: at + hunk.to }))
  })
}

type Lines = readonly string[]

/** Some lines from a place of the old text on, and what they have become. */
type Pair = { readonly at: number; readonly gone: Lines; readonly lines: Lines }

const pairsOf = (old: Lines, now: Lines): readonly Pair[] => {
  const whole = [{ at: 0, gone: old, lines: now }]
  if (!old.some(isWritten) || !now.some(isWritten)) return whole
  const depth = Math.min(depthOf(old), depthOf(now))
  const [blocks, others] = [blocksOf(old, depth), blocksOf(now, depth)]
  if (blocks.length < 2 && others.length < 2) return whole
  const placeOf = (at: number): number => blocks[at]?.at ?? old.length
  const end = { from: blocks.length, to: blocks.length, fromNow: others.length, toNow: others.length }
  let [at, atNow] = [0, 0]
  return [...linksOf(blocks, others, commonLines(old, now)), end].flatMap(({ from, to, fromNow, toNow }) => {
    const [gone, added] = [blocks.slice(at, from), others.slice(atNow, fromNow)]
    const place = placeOf(at)
    ;[at, atNow] = [to, toNow]
    return [
      ...facing(gone, added, place),
      {
        at: placeOf(from),
        gone: linesIn(blocks.slice(from, to)),
        lines: linesIn(others.slice(fromNow, toNow)),
      },
    ]
  })
}

/** Blocks that nothing tells from others, from a place on: those that are much alike have become one another. */
const facing = (gone: readonly Block[], added: readonly Block[], place: number): readonly Pair[] => {
  // Single lines in the place of as many have each become another.
  const isEach = gone.length === added.length && [...gone, ...added].every(isSingle)
  const pairs: Pair[] = []
  let [next, start] = [0, place]
  const add = (until: number): void => {
    for (const { lines } of added.slice(next, until)) pairs.push({ at: start, gone: [], lines })
  }
  for (const { at, lines } of gone) {
    const found = added.findIndex(
      (other, number) =>
        number >= next && number < next + MOST_FACING && (isEach || areAlike(lines, other.lines)),
    )
    if (found >= 0) {
      add(found)
      ;[next, start] = [found + 1, at + lines.length]
    }
    pairs.push({ at, gone: lines, lines: added[found]?.lines ?? [] })
  }
  add(added.length)
  return pairs.toSorted((a, b) => a.at - b.at || a.gone.length - b.gone.length)
}

/** How many blocks are looked through for one that is alike. */
const MOST_FACING = 20

/** Whether half of their lines are the same, or more if they begin with other names. */
const areAlike = (some: Lines, others: Lines): boolean => {
  const [old, now] = [namedLines(some), namedLines(others)]
  const left = [...now.lines]
  for (const line of old.lines) {
    const at = left.indexOf(line)
    if (at >= 0) left.splice(at, 1)
  }
  const same = (2 * (now.lines.length - left.length)) / (old.lines.length + now.lines.length)
  const isNamed =
    old.names.every(name => now.names.includes(name)) || now.names.every(name => old.names.includes(name))
  return same >= (isNamed ? 0.5 : 0.75)
}

const namedLines = (block: Lines): { readonly lines: Lines; readonly names: Lines } => {
  const lines = block.filter(isWritten).map(line => line.trim())
  return { lines, names: lines[0]?.match(/[\p{L}\d]{2,}/gu) ?? [] }
}

/** Lines that stand together, with the blank ones above them. */
type Block = { readonly at: number; readonly lines: Lines }

const linesIn = (blocks: readonly Block[]): Lines => blocks.flatMap(({ lines }) => lines)

const textOf = ({ lines }: Block): string => wordsIn(lines)

const isSingle = ({ lines }: Block): boolean => lines.filter(isWritten).length === 1

/** Which blocks have become which, by their places in the two lists. One may have become two, or two one. */
type Link = { readonly from: number; readonly to: number; readonly fromNow: number; readonly toNow: number }

const linksOf = (
  blocks: readonly Block[],
  others: readonly Block[],
  common: ReadonlySet<string>,
): readonly Link[] => {
  const links: Link[] = []
  let [at, atNow] = [0, 0]
  const end = { from: blocks.length, to: blocks.length, lines: [] }
  for (const { from, to, lines } of [...changesIn(blocks.map(textOf), others.map(textOf)), end]) {
    // The same words may have other blank lines above them.
    for (; at < from; at++, atNow++) links.push({ from: at, to: at + 1, fromNow: atNow, toNow: atNow + 1 })
    const next = atNow + lines.length
    for (const link of linkedByPieces(blocks.slice(at, to), others.slice(atNow, next), common))
      links.push({
        from: at + link.from,
        to: at + link.to,
        fromNow: atNow + link.fromNow,
        toNow: atNow + link.toNow,
      })
    ;[at, atNow] = [to, next]
  }
  return links
}

/** Those that share what stands only once in each text. */
const linkedByPieces = (
  some: readonly Block[],
  others: readonly Block[],
  common: ReadonlySet<string>,
): readonly Link[] => {
  const [old, now] = [piecesOf(some, common), piecesOf(others, common)]
  const shared = sharedLines(
    old.map(({ piece }) => piece),
    now.map(({ piece }) => piece),
  )
  const links: { -readonly [Key in keyof Link]: Link[Key] }[] = []
  for (const [place, placeNow] of shared) {
    const [from, fromNow] = [old[place]?.at ?? 0, now[placeNow]?.at ?? 0]
    const last = links.at(-1)
    if (last && (from < last.to || fromNow < last.toNow)) [last.to, last.toNow] = [from + 1, fromNow + 1]
    else links.push({ from, to: from + 1, fromNow, toNow: fromNow + 1 })
  }
  return links
}

/** What tells some blocks from others: their lines, but for common ones; of a single line, such as a paragraph, its words too. */
const piecesOf = (blocks: readonly Block[], common: ReadonlySet<string>) =>
  blocks.flatMap((block, at) => {
    const lines = block.lines.map(line => line.trim()).filter(Boolean)
    const pieces =
      lines.length === 1
        ? [...new Set(lines.flatMap(line => [line, ...line.split(/\s+/)]))]
        : lines.filter(line => !common.has(line))
    return pieces.map(piece => ({ piece, at }))
  })

const indentOf = (line: string): number => line.length - line.trimStart().length

const isBlank = (line: string | undefined): boolean => line?.trim() === ''

export const isWritten = (line: string): boolean => !isBlank(line)

/** How far in the outermost lines are. */
const outerIndent = (lines: Lines): number =>
  lines.reduce((least, line) => (isBlank(line) ? least : Math.min(least, indentOf(line))), Infinity)

/** How much further in the outermost parts are that begin below a blank line, and not with the text. */
const depthOf = (lines: Lines): number => {
  const first = lines.findIndex(isWritten)
  const starts = lines.filter((_, at) => at > first && isBlank(lines[at - 1]))
  return outerIndent(starts) - outerIndent(lines)
}

const blocksOf = (lines: Lines, depth: number): readonly Block[] => {
  const first = lines.findIndex(isWritten)
  const indent = outerIndent(lines) + depth
  const isStart = (line: string, at: number): boolean => {
    if (at <= first || isBlank(line)) return at === 0
    // A bracket that closes what is around them isn't a part of the last one.
    return isBlank(lines[at - 1]) ? indentOf(line) <= indent : indent < Infinity && indentOf(line) < indent
  }
  const starts = lines.flatMap((line, at) => (isStart(line, at) ? belowLast(lines, at) : []))
  const rest = belowLast(lines, lines.length)
  if (rest > first && rest < lines.length) starts.push(rest)
  return starts.map((at, number) => ({ at, lines: lines.slice(at, starts[number + 1]) }))
}

/** Where the blank lines above a line begin. */
const belowLast = (lines: Lines, at: number): number => {
  let place = at
  while (isBlank(lines[place - 1])) place--
  return place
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
