/*
 * Checks the diffs from the bottom up: tokens, words, list lines, the choice of mode, and
 * excerpts. A small helper writes a diff as one string, so a table of cases can state kind, text
 * and order together. The tests share no state.
 */
import { expect, test } from 'vitest'
import { excerpts } from './excerpts'
import { fieldDiff } from './fieldDiff'
import { lineDiff } from './listDiff'
import type { DiffPart } from './wordDiff'
import { changeShare, plainText, tokenize, wordDiff } from './wordDiff'

/**
 * Additions stand in braces and removals in square brackets. Style isn't written, so 'be
 * [bold]{bold}' is a change of style alone.
 */
const marked = (parts: readonly Pick<DiffPart, 'kind' | 'text'>[]): string =>
  parts
    .map(({ kind, text }) => (kind === 'same' ? text : kind === 'add' ? `{${text}}` : `[${text}]`))
    .join('')

test('tokens keep their style and lose its marks', () => {
  // A lone * is text. Within backticks ** is text too, and bold lasts through the code until the
  // final ** ends it without leaving a token.
  expect(tokenize('a* **b `c**`**')).toEqual([
    { text: 'a*' },
    { text: ' ' },
    { text: 'b', bold: true },
    { text: ' ', bold: true },
    { text: 'c**', bold: true, code: true },
  ])
})

test.each([
  ['', '', ''],
  ['one two three', 'one 2 three', 'one [two]{2} three'],
  ['one two', 'two one', '[one ]two{ one}'],
  ['A C', 'B D', '[A ]{B }[C]{D}'],
  ['be bold', 'be **bold**', 'be [bold]{bold}'],
  ['a  b', 'a b', 'a[  ]{ }b'],
])('the words of %j and %j', (a, b, expected) => {
  expect(marked(wordDiff(a, b))).toBe(expected)
})

test('both texts can be put together again from any diff', () => {
  // The numbers 0 to 80 in base 3 with their digits spaced, so 5 is '1 2'. So few different words
  // repeat a lot, which gives the alignment many ways to go.
  const texts = Array.from({ length: 81 }, (_, n) => n.toString(3).replaceAll(/./g, '$& ').trim())
  for (const [a, b] of texts.flatMap(a => texts.map(b => [a, b] as const))) {
    const parts = wordDiff(a, b)
    // Without the additions the old text must remain, and without the removals the new one,
    // including spaces that were handed to both sides.
    const without = (kind: string) => plainText(parts.flatMap(part => (part.kind === kind ? [] : part.toks)))
    expect([without('add'), without('del')]).toEqual([a, b])
  }
})

// In the third case 'x y' is like no removed line and comes first as an addition. 'e f g h i'
// shares 4 of 5 words with 'e f g h', 0.8 where 0.5 is enough, so the two become one edited line,
// after the removed line that was passed over.
test.each([
  ['- a b\n- c', '1. a b x\n2. **c**', ['a b{ x}', 'c']],
  ['- a\n- b', '- b\n- a', ['[a]', 'b', '{a}']],
  ['- a b c d\n- e f g h', '- x y\n- e f g h i', ['{x y}', '[a b c d]', 'e f g h{ i}']],
  ['## Head\n\n- a', '- a', ['[Head]', 'a']],
])('the lines of %j and %j', (a, b, expected) => {
  const rows = lineDiff(a, b).map(row =>
    marked(row.kind === 'mod' ? row.parts : [{ kind: row.kind, text: plainText(row.toks) }]),
  )
  expect(rows).toEqual(expected)
})

test('a field shows as words, as lines, or as rewritten', () => {
  const nine = 'a b c d e f g h i'
  // Each space is a token too, so this makes 1502 of them, too many to align. Even equal texts
  // then count as wholly removed and added.
  const long = 'word '.repeat(751)
  // Nine words stay and count twice, one goes and one comes: 2 of 20.
  expect(changeShare(`${nine} j`, `${nine} k`)).toBe(0.1)
  // The third pair replaces three words of ten, 6 of 20, which is exactly the limit of 0.3 and
  // already counts as rewritten.
  const modes = [
    [`${nine} j`, `${nine} k`],
    [`${nine}\n\t- j`, `${nine}\n\t- k`],
    [`${nine} j`, 'a b c d e f g x y z'],
    [' ', 'a'],
    [long, long],
  ].map(([a = '', b = '']) => fieldDiff(a, b).mode)
  expect(modes).toEqual(['words', 'lines', 'rewritten', 'rewritten', 'rewritten'])
})

test.each([
  ['abc', 'abc', ''],
  ['abcdefg', 'abcXefg', '⋯bc{X}[d]ef⋯'],
  ['1abcd2', 'XabcdY', '{X}[1]abcd{Y}[2]'],
  ['1abcde2', 'XabcdeY', '{X}[1]ab⋯de{Y}[2]'],
  ['', 'ab', '{a}{b}[]'],
])('the excerpts of the lines %j and %j', (a, b, expected) => {
  // Each character becomes a line. An empty string still splits into one empty line, hence the
  // '[]' in the last case.
  const rows = excerpts(a.split('').join('\n'), b.split('').join('\n'), 2)
  expect(rows.map(row => (row.kind === 'gap' ? '⋯' : marked([row]))).join('')).toBe(expected)
})
