/*
 * Takes a change back out of a text that others have changed since, and holds what is left against
 * what must be left. The cases give three texts: the one before the change, the one right after
 * it, and the one there now. Tables with small texts settle what comes back, what stays and which
 * flags are set; long texts and functions that are much alike test that lines are matched with the
 * right ones. At the end, random edits by two writers check rules that must hold whatever the
 * outcome is.
 */
import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { takeOut, withoutChange } from './withoutChange'

/**
 * Ends the last line as well, so a text that ends within a line has to be written out by hand.
 */
const lines = (...each: readonly string[]): string => each.map(line => `${line}\n`).join('')

// `undefined` stands for a change that can't be told apart from what others did, and touching it
// is enough for that: in the last row "c" stands right behind the added "b", so nothing is taken
// out. In the first row `now` equals `after`, which gives `before` back at once.
test.each([
  ['nothing came after it', lines('a'), lines('a', 'b'), lines('a', 'b'), lines('a')],
  [
    'others wrote elsewhere',
    lines('a', 'x', 'y', 'z'),
    lines('one', 'a', 'x', 'y', 'z'),
    lines('one', 'a', 'x', 'y', 'z', 'two'),
    lines('a', 'x', 'y', 'z', 'two'),
  ],
  [
    'it took lines away',
    lines('a', 'b', 'c', 'd', 'e'),
    lines('a', 'c', 'd', 'e'),
    lines('a', 'c', 'd', 'E'),
    lines('a', 'b', 'c', 'd', 'E'),
  ],
  [
    'others have taken a part of it back',
    lines('a', 'b', 'c', 'd', 'e', 'f'),
    lines('A', 'B', 'c', 'd', 'E', 'new', 'f'),
    lines('A', 'b', 'c', 'd', 'e', 'f', 'two'),
    lines('a', 'b', 'c', 'd', 'e', 'f', 'two'),
  ],
  ['others changed the same line', lines('a'), lines('b'), lines('c'), undefined],
  ['others wrote right beside it', lines('a'), lines('a', 'b'), lines('a', 'b', 'c'), undefined],
])('a change comes out again when %s', (_, before, after, now, left) => {
  expect(withoutChange(before, after, now)).toBe(left)
})

/** A text that is too long to be lined up as a whole. */
const long = (change: Readonly<Record<number, string>> = {}): readonly string[] =>
  Array.from({ length: 100_000 }, (_, at) => change[at] ?? (at % 3 ? `line ${at}` : ''))

// The numbers are the places in `now` where the result must differ. In the second row "mine" at
// the top pushes all lines down by one, so the changes at 10 and 60,000 are expected at 11 and
// 60,001.
test.each([
  ['far from one another', long({ 10: 'its' }), long({ 10: 'its', 5000: 'mine', 90_000: 'mine' }), [10]],
  [
    'where lines have moved as well',
    long({ 10: 'its', 60_000: 'its' }),
    ['mine', ...long({ 10: 'its', 60_000: 'its' }).slice(0, 70_000), 'line 1', 'mine'],
    [11, 60_001],
  ],
])('a change comes out of a long text with others %s', (_, after, now, places) => {
  const left = withoutChange(lines(...long()), lines(...after), lines(...now))?.split('\n')
  // Comparing place by place works because the change put one line in place of one, so nothing
  // shifts. An `undefined` result would list every place and fail.
  expect(now.flatMap((line, at) => (line === left?.[at] ? [] : at))).toEqual(places)
})

test('in a long text that others have indented, only the changed line is as it was', () => {
  // The pattern also matches behind the last line break, so `now` ends within a line, and so must
  // the result.
  const now = lines(...long({ 10: 'its' })).replaceAll(/^/gm, '  ')
  // The old line comes back without the indentation, since it is taken as it was before. The
  // indented "its" is the one lost line.
  const text = now.replace('  its', 'line 10')
  expect(takeOut(lines(...long()), lines(...long({ 10: 'its' })), now)).toMatchObject({ text, lostLines: 1 })
})

/** Functions that are much alike, with a bracket inside that stands like the last one. */
const total = (name: string, last = '  return sum', ...more: readonly string[]): string =>
  lines(
    `${name}() {`,
    `  let sum = ${name}`,
    ...more,
    '',
    '  if (!sum) {',
    '    return 0',
    '  }',
    '',
    last,
    '}',
  )

/**
 * These differ in their first two lines alone; the other seven are the same in each, so they can
 * easily be matched with the wrong function.
 */
const [a, b, c, d] = [total('a'), total('b'), total('c'), total('d')]
const [its, mine] = [total('its'), total('mine')]
const changed = total('b', '  return round(sum)')
/**
 * `undefined` keeps the usual last line, so that "mine()" goes in as a further one.
 */
const mineInC = total('c', undefined, '  mine()')

test.each([
  ['deleted one and wrote in the next', [a, b, c], [a, its, b, c], [its, b, mineInC], [b, mineInC]],
  ['rewrote the one with its line', [a, b, c], [a, changed, c], [a, mine, c], [a, mine, c]],
  ['added one behind it', [a, b, c], [a, changed, c], [a, changed, mine, c], [a, b, mine, c]],
  ['deleted the one behind it', [a, b, c], [a, changed, c], [a, changed], [a, b]],
  ['deleted the last one, as it had the one before', [a, b, c], [a, c], [a], [a, b]],
  ['wrote in one that it had moved', [a, b, c], [a, c, b], [a, mineInC, b], [a, b, mineInC]],
  ['deleted one that it had moved', [a, b, c, d], [c, a, b, d], [a, b, d], [a, b, d]],
  ['moved back what it had moved', [a, b, c], [c, a, b], [a, c, b], [a, c, b]],
  ['deleted those between which it had taken one away', [a, b, c, d], [b, a, c, d], [b], [b]],
])('functions that are much alike aren’t mixed up where others %s', (_, before, after, now, left) => {
  const inFile = (functions: readonly string[]): string => functions.join('\n')
  // Blank lines stay without indentation. The class puts a line before the first function and a
  // bracket behind the last, so neither is at the edge of the text.
  const inClass = (functions: readonly string[]): string =>
    `class Shop {\n${inFile([lines('open() {}'), ...functions]).replaceAll(/^(?=.)/gm, '  ')}}\n`
  for (const textOf of [inFile, inClass]) {
    const { text, lostLines } = takeOut(textOf(before), textOf(after), textOf(now))
    expect({ text, lostLines }).toEqual({ text: textOf(left), lostLines: 0 })
  }
})

const rule = (name: string, margin = 0): string => `.${name} {\n  padding: 8px;\n  margin: ${margin};\n}\n`
/**
 * The rules around the second have the same padding and a margin of 0, so its body doesn't tell it
 * from them.
 */
const rules = (second: string): string => [rule('menu'), second, rule('sign')].join('\n')
/**
 * The same two items stand in the first and the last day, so the text of a line doesn't tell which
 * day it belongs to.
 */
const week = (...tuesday: readonly string[]): string =>
  [['- [ ] Unlock', '- [ ] Count'], tuesday, ['- [ ] Unlock', '- [ ] Count']]
    .map(day => lines(...day))
    .join('\n')

// In the table, `after` and `now` both end with a line break, so the ending is the change's own
// and goes back to that of `before`: "4,sponge" ends the text without a break.
test.each([
  [
    'renamed rule',
    rules(rule('list')),
    rules(rule('item-list')),
    rules(rule('item-list', 4)),
    rules(rule('list', 4)),
  ],
  [
    'list with the same items as others',
    week('- [ ] Unlock', '- [ ] Count', '- [ ] Sweep'),
    week('- [ ] Unlock', '- [ ] Count'),
    week('- [x] Unlock', '- [ ] Count'),
    week('- [x] Unlock', '- [ ] Count', '- [ ] Sweep'),
  ],
  [
    'table whose last row doesn’t end',
    '1,soap\n2,towel',
    '1,soap\n2,towel\n3,comb\n',
    '1,soap\n2,towel\n3,comb\n4,sponge\n',
    '1,soap\n2,towel\n4,sponge',
  ],
])('what others changed in a %s stays there', (_, before, after, now, text) => {
  expect(takeOut(before, after, now)).toMatchObject({ text, lostLines: 0 })
})

/**
 * Four lines, against the three of the function that is moved past them: the function must count
 * as what was taken away, hence `isCut`.
 */
const others = ['one', 'two', 'three', 'four']
const added = (each: string): string => `  sum += item.${each}`

// Rows name just the flags that matter to them. `lostLines` counts what others wrote: one line
// that they made into four loses 4, while a line that they deleted clashes with 0 lost, as there
// was nothing of theirs in its place. Where they also deleted what was around the change, the old
// lines stay out, and nothing clashes.
test.each([
  [
    'the same line',
    lines('a', 'b', 'c', 'd', 'e'),
    lines('a', 'B', 'c', 'd', 'e'),
    lines('a', 'mine', 'c', 'd', 'e', 'more'),
    { text: lines('a', 'b', 'c', 'd', 'e', 'more'), clashes: true, lostLines: 1 },
  ],
  [
    'the same line into several',
    lines('call(a)', 'z'),
    lines('call(a, b)', 'z'),
    lines('call(', '  a,', '  b', ')', 'z', 'more'),
    { text: lines('call(a)', 'z', 'more'), clashes: true, lostLines: 4 },
  ],
  [
    'the line beside it',
    lines('a', 'b', 'c', 'd'),
    lines('a', 'B', 'c', 'd'),
    lines('a', 'B', 'mine', 'd'),
    { text: lines('a', 'b', 'mine', 'd'), clashes: false, isBeside: true },
  ],
  [
    'the end of lines that it added',
    lines('a', 'z'),
    lines('a', 'new', 'newer', 'z'),
    lines('a', 'new', 'newer', 'mine', 'z'),
    { text: lines('a', 'mine', 'z'), clashes: false, isBeside: true },
  ],
  [
    'nothing but this line, which they took away',
    lines('a', 'b', 'c'),
    lines('a', 'B', 'c'),
    lines('a', 'c'),
    { text: lines('a', 'b', 'c'), clashes: true, lostLines: 0, isCut: true },
  ],
  [
    'all around it, which they took away',
    lines('a', 'sum() {', added('price'), added('tax'), '}', 'z'),
    lines('a', 'sum() {', added('cost'), added('tip'), '}', 'z'),
    lines('a', 'z'),
    { text: lines('a', 'z'), clashes: false, isBeside: false, isCut: true },
  ],
  [
    'all of a function that it had rewritten, which they took away',
    lines('a', 'sum() {', added('price'), added('tax'), '}', 'z'),
    lines('a', 'total() {', added('cost'), '}', 'z'),
    lines('a', 'z'),
    { text: lines('a', 'z'), clashes: false, isCut: true },
  ],
  [
    'a line further up, and took away a function that it had added beside another',
    lines('a', 'b', 'sum() {', added('price'), '}', '', 'z'),
    lines('a', 'b', 'sum() {', added('price'), '}', '', 'total() {', added('cost'), '}', '', 'z'),
    lines('a', 'mine', 'sum() {', added('price'), '}', '', 'z'),
    { text: lines('a', 'mine', 'sum() {', added('price'), '}', '', 'z'), clashes: false },
  ],
  [
    'its place, and that of all around it',
    lines('a', 'sum() {', added('price'), '}', ...others),
    lines('a', 'sum() {', added('cost'), '}', ...others),
    lines('a', ...others, 'sum() {', added('cost'), '}'),
    { text: lines('a', ...others, 'sum() {', added('cost'), '}'), clashes: false, isCut: true },
  ],
  [
    'the place of what it had added',
    lines('a', ...others),
    lines('a', 'sum() {', added('cost'), '}', ...others),
    lines('a', ...others, 'sum() {', added('cost'), '}'),
    { text: lines('a', ...others, 'sum() {', added('cost'), '}'), clashes: false, isCut: true },
  ],
  [
    'all of a function that it had made shorter, which they took away',
    lines('a', 'sum() {', added('price'), added('tax'), added('tip'), '', 'b'),
    lines('a', 'sum() {', added('cost'), '', 'b'),
    lines('a', 'b'),
    { text: lines('a', 'b'), clashes: false, staysOut: true },
  ],
])('where others changed %s, only what is in its lines is given up', (_, before, after, now, taken) => {
  expect(takeOut(before, after, now)).toMatchObject(taken)
})

type Functions = readonly (readonly string[])[]

/**
 * Name and number make all lines but the bracket and the blank one unique, so a lost line can be
 * recognised by its text.
 */
const functionBy = (who: string, at: number): readonly string[] => [
  `${who}${at}() {`,
  `  ${who} begins ${at}`,
  `  ${who} ends ${at}`,
  '}',
  '',
]

/** Somebody adds functions, deletes, moves and rewrites them, or writes in them. */
const after = (
  old: Functions,
  who: string,
  edits: readonly (readonly [number, number, number])[],
): Functions =>
  edits.reduce<Functions>((all, [kind, from, to], number) => {
    // Needs at least one function, which the last step sees to by not deleting the only one.
    const at = from % all.length
    const [own, line] = [functionBy(who, number), `  ${who} writes ${number}`]
    const found = all[at] ?? own
    if (kind === 0) return all.toSpliced(at, 0, own)
    if (kind === 1) return all.toSpliced(at, 1, own)
    // Writes at index 1 or 2, so the first line and the bracket stay whole. A `to` of 2 puts the
    // line in at 1; a `to` of 7 replaces the one at 2.
    if (kind === 2) return all.with(at, found.toSpliced(1 + (to % 2), Number(to > 4), line))
    const others = all.toSpliced(at, 1)
    // With one function taken out, `to % all.length` can also be the place behind the last of the
    // others.
    return kind === 3 ? others.toSpliced(to % all.length, 0, found) : others.length ? others : all
  }, old)

/**
 * Whole functions, one behind the other, each with a blank line after it; an empty text passes
 * too.
 */
const isSound = (text: string): boolean => /^(?:\w+\(\) \{\n(?: {2}.*\n)*\}\n\n)*$/.test(text)

test('an undo loses no line that it doesn’t count, and breaks no function unless it says that others wrote beside its lines', () => {
  const edits = fc.array(fc.tuple(fc.nat(4), fc.nat(9), fc.nat(9)), { minLength: 1, maxLength: 3 })
  const textOf = (functions: Functions): string => lines(...functions.flat())
  fc.assert(
    fc.property(fc.integer({ min: 3, max: 7 }), edits, edits, (count, its, mine) => {
      const found = Array.from({ length: count }, (_, at) => functionBy('old', at))
      const left = after(found, 'agent', its)
      // The second writer starts from the first one's result, so the edits may hit the same
      // functions.
      const now = textOf(after(left, 'mine', mine))
      const { text, clashes, lostLines, isBeside } = takeOut(textOf(found), textOf(left), now)
      const there = new Set(text.split('\n'))
      const lost = now.split('\n').filter(line => line.includes('mine') && !there.has(line))
      // Not an exact count: `lostLines` also includes brackets and blank lines, which don't
      // contain "mine".
      expect(lost.length).toBeLessThanOrEqual(lostLines)
      // With a clash or with lines right beside the change, a broken function is allowed, because
      // the flags say so.
      if (!clashes && !isBeside) expect(text).toSatisfy(isSound)
    }),
    { numRuns: 2000 },
  )
})
