/** A diff's text, cut into the lines that a person reads. */
import { plural } from '../../../shared/basics/words'

type DiffLine = { readonly kind: 'hunk' | 'added' | 'removed' | 'same'; readonly text: string }

const HEADER =
  /^(?:diff --git|index |--- |\+\+\+ |new file mode|deleted file mode|similarity index|rename (?:from|to))/

const MOST_LINES = 2000

/** Without git's headers, and of a long one only the beginning. */
export const diffLines = (diff: string): readonly DiffLine[] => {
  if (!diff.trim()) return []
  const lines = diff.replace(/\n$/, '').split('\n')
  // Later on, a removed line may look like a header.
  const firstHunk = lines.findIndex(line => line.startsWith('@@'))
  const read = lines.filter((line, at) => (firstHunk >= 0 && at > firstHunk) || !HEADER.test(line))
  const shown = read.slice(0, MOST_LINES).map((text): DiffLine => ({ kind: kindOf(text), text }))
  const more = read.length - shown.length
  return more > 0 ? [...shown, { kind: 'hunk', text: `… ${plural(more, 'more line')}` }] : shown
}

const kindOf = (line: string): DiffLine['kind'] => {
  if (line.startsWith('@@')) return 'hunk'
  if (line.startsWith('+')) return 'added'
  return line.startsWith('-') ? 'removed' : 'same'
}
