/*
 * Pins when a card counts as large and which offered splits survive. Each split case starts from
 * three sound children of one large card and changes some of them. The answer is wrapped in prose
 * and holds the split twice, so the cases also cover finding the JSON and dropping the repeat.
 */
import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import { checkSplits, largeReasons } from './splits'

// In the first case src/shared, tests and the root file don't count as areas, which leaves
// src/main alone. Seven files are the first number over the limit of 6.
test.each([
  [['src/main/a.py', 'src/shared/b.py', 'tests/c.py', 'README.md'], []],
  [['src/main/a.py', './src/index.py', 'scripts/b.sh'], ['spans main and src and scripts']],
  ['abcdefg'.split(''), ['touches 7 files']],
])('a card on %j is large for %j', (files, reasons) => {
  expect(largeReasons({ files })).toEqual(reasons)
})

const LARGE = card('big', { difficulty: 'hard', doneWhen: '1. One\n\n- Two\n* Three', files: ['x', 'y'] })

/** Three sound children, with changes to each. */
const offered = (...changes: readonly object[]) => {
  // Changes go by position: offered({}, { after: [0] }) alters only the second child.
  const children = ['x', 'y', 'z'].map((file, index) => ({
    title: file,
    problem: 'p',
    solution: 's',
    covers: [index + 1],
    files: [file],
    ...changes[index],
  }))
  const split = { cardId: ' big', children }
  return checkSplits(`Sure: ${JSON.stringify({ splits: [split, split] })} Done.`, [LARGE])
}

test('a sound split is offered once, with the card’s own items', () => {
  expect(offered()).toMatchObject([
    {
      id: 's-big',
      reason: 'Large: rated hard.',
      children: ['One', 'Two', 'Three'].map(item => ({ doneWhen: `- ${item}` })),
    },
  ])
  // The third child shares x with the first but names only the second, which names the first. That
  // indirect link is enough.
  expect(offered({}, { after: [0] }, { files: ['x'], after: [1] })).toHaveLength(1)
})

// Covering [1, 2], [2] and [3] gives four numbers for three items. Covering [0], [2] and [3] gives
// three, but misses item 1.
test.each([
  ['covers an item twice', [{ covers: [1, 2] }]],
  ['covers no item of the card', [{ covers: [0] }]],
  ['has a child without an item', [{ covers: [1, 2] }, { covers: [] }]],
  ['loses a file', [{ files: ['w'] }]],
  ['waits for a later child', [{ after: [1] }]],
  ['waits for itself', [{}, { after: [1] }]],
  ['runs two on one file', [{}, {}, { files: ['x'], after: [1] }]],
  ['runs one without files beside the others', [{}, {}, { files: [] }]],
  ['has a child without a solution', [{ solution: 7 }]],
])('a split is dropped that %s', (_case, changes) => {
  expect(offered(...changes)).toEqual([])
})
