/** What changed between two Markdown lists, line by line, and within lines that are still alike. */
import type { ChangeKind } from '../../../shared/basics/align'
import { align } from '../../../shared/basics/align'
import type { DiffPart, Token } from './wordDiff'
import { diffToks, plainText, tokenize, wordsIn } from './wordDiff'

/** Whether a line is an item of a list, and how deep, from 0 to 3. */
type Placed = { readonly bullet: boolean; readonly indent: number }

type Line = Placed & { readonly toks: readonly Token[] }

export type LineRow =
  | (Line & { readonly kind: ChangeKind })
  | (Placed & { readonly kind: 'mod'; readonly parts: readonly DiffPart[] })

/** From this likeness on, a removed line and an added one are one line that was edited. */
const ALIKE = 0.5
const DEEPEST = 3
const MARKER = /^(\s*)(?:[-*+]|\d+[.)])\s+/
const HEADING = /^#{1,6}\s+/

/** A line whose marker, depth or style changed but whose words didn't counts as unchanged. */
export const lineDiff = (a: string, b: string): readonly LineRow[] => {
  const rows: LineRow[] = []
  const changed: Record<'del' | 'add', Line[]> = { del: [], add: [] }
  const settle = (): void => void rows.push(...paired(changed.del.splice(0), changed.add.splice(0)))
  for (const { kind, thing } of align(linesOf(a), linesOf(b), ({ toks }) => plainText(toks).trim(), 'del')) {
    if (kind === 'same') {
      settle()
      rows.push({ ...thing, kind })
    } else changed[kind].push(thing)
  }
  settle()
  return rows
}

export const hasList = (text: string): boolean => text.split('\n').some(line => MARKER.test(line))

const linesOf = (text: string): readonly Line[] =>
  text
    .split('\n')
    .filter(line => line.trim())
    .map(line => {
      const [marker = '', space = ''] = MARKER.exec(line) ?? []
      const words = line.slice(marker.length).trim()
      const toks = tokenize(words.replace(HEADING, ''))
      return {
        bullet: marker !== '',
        indent: Math.min(DEEPEST, Math.floor(space.replaceAll('\t', '  ').length / 2)),
        toks: HEADING.test(words) ? toks.map(tok => ({ ...tok, bold: true })) : toks,
      }
    })

/** Pairs each added line with the next removed one that is like it, and never looks back. */
const paired = (removed: readonly Line[], added: readonly Line[]): readonly LineRow[] => {
  const rows: LineRow[] = []
  let left = removed
  for (const line of added) {
    const at = left.findIndex(old => likeness(old, line) >= ALIKE)
    const match = left[at]
    if (!match) {
      rows.push({ ...line, kind: 'add' })
      continue
    }
    const { bullet, indent, toks } = line
    rows.push(...left.slice(0, at).map(asRemoved), {
      kind: 'mod',
      bullet,
      indent,
      parts: diffToks(match.toks, toks),
    })
    left = left.slice(at + 1)
  }
  return [...rows, ...left.map(asRemoved)]
}

const asRemoved = (line: Line): LineRow => ({ ...line, kind: 'del' })

const likeness = (old: Line, line: Line): number => {
  const [before, now] = [wordsIn(old.toks), new Set(wordsIn(line.toks))]
  return before.filter(word => now.has(word)).length / Math.max(1, before.length, now.size)
}
