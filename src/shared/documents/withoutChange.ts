/** Taking one change back out of a text that others have changed since. */
import { align, MAX_ALIGNED } from '../basics/align'
import { sum } from '../basics/lists'

/** Some lines of the old text, from `from` up to `to`, that gave way to others. */
export type Hunk = { readonly from: number; readonly to: number; readonly lines: readonly string[] }

/**
 * What is there `now` without what made `before` into `after`. Nothing where that can't be told apart: others have changed
 * the same lines, or lines right beside them.
 */
export const withoutChange = (before: string, after: string, now: string): string | undefined => {
  const taken = takeOut(before, after, now)
  return taken?.clashes ? undefined : taken?.text
}

/**
 * The same where others may have changed the same lines as well: these become what they were before, and nothing else that
 * others wrote is lost. Nothing for texts that are too long to compare.
 */
export const takeOut = (
  before: string,
  after: string,
  now: string,
): { readonly text: string; readonly clashes: boolean } | undefined => {
  if (now === after) return { text: before, clashes: false }
  const base = linesOf(after)
  const back = hunksOf(base, linesOf(before))?.flatMap(byLine)
  const since = hunksOf(base, linesOf(now))?.flatMap(byLine)
  if (!back || !since) return undefined
  // What others have taken back already is done.
  const later = since.filter(other => !back.some(own => isSame(own, other)))
  const clashes = back.some(own => later.some(other => own.from <= other.to && other.from <= own.to))
  const kept = later.filter(other => !back.some(own => own.from < other.to && other.from < own.to))
  const lines = [...base]
  const changes = [...back, ...kept].toSorted((a, b) => b.from - a.from || b.to - a.to)
  for (const { from, to, lines: instead } of changes) lines.splice(from, to - from, ...instead)
  return { text: lines.join(''), clashes }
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

const isSame = (one: Hunk, other: Hunk): boolean =>
  one.from === other.from && one.to === other.to && one.lines.join('') === other.lines.join('')

/** How many lines a change adds and removes. */
export const changedLines = (
  before: string,
  after: string,
): { readonly insertions: number; readonly deletions: number } => {
  const [old, now] = [linesOf(before), linesOf(after)]
  const hunks = hunksOf(old, now) ?? [{ from: 0, to: old.length, lines: now }]
  return {
    insertions: sum(hunks.map(({ lines }) => lines.length)),
    deletions: sum(hunks.map(({ from, to }) => to - from)),
  }
}

export const linesOf = (text: string): readonly string[] => text.match(/[^\n]*\n|[^\n]+$/g) ?? []

/** What makes one list of lines into another; nothing for texts that are too long to compare. */
export const hunksOf = (old: readonly string[], now: readonly string[]): readonly Hunk[] | undefined => {
  let head = 0
  while (head < old.length && head < now.length && old[head] === now[head]) head++
  let tail = 0
  const rest = Math.min(old.length, now.length) - head
  while (tail < rest && old.at(-1 - tail) === now.at(-1 - tail)) tail++
  const [gone, added] = [old.slice(head, old.length - tail), now.slice(head, now.length - tail)]
  if (Math.max(gone.length, added.length) > MAX_ALIGNED) return undefined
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
