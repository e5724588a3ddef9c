import type { LineRow } from './listDiff'
import { hasList, lineDiff } from './listDiff'
import type { DiffPart } from './wordDiff'
import { changeShare, wordDiff } from './wordDiff'

type FieldDiff =
  | { readonly mode: 'words'; readonly parts: readonly DiffPart[] }
  | { readonly mode: 'lines'; readonly rows: readonly LineRow[] }
  | { readonly mode: 'rewritten' }

/** From this share of changed words on, marks are harder to read than the new text alone. */
const REWRITTEN = 0.3

/** The way in which one field's edit reads best. */
export const fieldDiff = (a: string, b: string): FieldDiff => {
  if (!a.trim() || !b.trim() || changeShare(a, b) >= REWRITTEN) return { mode: 'rewritten' }
  return hasList(a) || hasList(b)
    ? { mode: 'lines', rows: lineDiff(a, b) }
    : { mode: 'words', parts: wordDiff(a, b) }
}
