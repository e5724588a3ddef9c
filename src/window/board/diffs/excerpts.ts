import type { ChangeKind } from '../../../shared/basics/align'
import { align } from '../../../shared/basics/align'

/** A line as it is written, or the place of some that didn't change. */
type ExcerptRow = { readonly kind: ChangeKind; readonly text: string } | { readonly kind: 'gap' }

/** The changed lines of a text, with so many lines around each; none when nothing changed. A new line precedes the one it replaces. */
export const excerpts = (a: string, b: string, context: number): readonly ExcerptRow[] => {
  if (a === b) return []
  const lines = align(a.split('\n'), b.split('\n'), line => line, 'add')
  const rows: ExcerptRow[] = []
  for (const [at, { kind, thing }] of lines.entries()) {
    const around = lines.slice(Math.max(0, at - context), at + context + 1)
    if (around.some(line => line.kind !== 'same')) rows.push({ kind, text: thing })
    else if (rows.at(-1)?.kind !== 'gap') rows.push({ kind: 'gap' })
  }
  return rows
}
