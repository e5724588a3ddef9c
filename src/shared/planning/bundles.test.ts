/*
 * Checks how cards of a plan or a board are gathered into bundles, and what a bundle does to a
 * run's estimate. The table cases write one row per card, which feeds both the board and the plan,
 * and compare the bundles as short strings of card ids. The later tests pass in bundles and merges
 * that exist already, or start from a board without a plan.
 */
import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import type { BoardCard } from '../board/board'
import type { PlanEntry } from './autopilot'
import { boardBundles, findBundles } from './bundles'
import { planEstimate } from './estimates'

type Row = Partial<BoardCard & PlanEntry>

const entry = (cardId: string, rest: Row = {}): PlanEntry => ({
  cardId,
  sprintId: 'one',
  tag: 'auto',
  agentId: 'ada',
  ...rest,
})

/** Cards a, b, c… of one hire in one folder, unless their row says otherwise. */
const bundlesOf = (rows: readonly Row[], rest = {}): string => {
  // Ids go by position, so a case can name another row in `after` or `blockedBy`; there are
  // letters for five rows.
  const id = (index: number) => 'abcde'.charAt(index)
  const board = rows.map((row, index) => card(id(index), { files: [`src/${id(index)}.ts`], ...row }))
  const plan = rows.map((row, index) => entry(id(index), row))
  return findBundles({ plan, ...rest }, board)
    .map(({ cardIds }) => cardIds.join(''))
    .join(' ')
}

// In the last case c joins a although it waits on b. Then d can't join b: d waits on a's bundle,
// which waits on b through c.
test.each<[string, Row[], string]>([
  ['three at most', [{}, {}, {}, {}, {}], 'abc de'],
  ['of one hire and phase', [{}, { agentId: 'ben' }, { sprintId: 'two' }, {}], 'ad'],
  [
    'that can start',
    [{ difficulty: 'hard' }, { column: 'backlog' }, { files: [] }, { tag: 'needs-you' }, {}],
    '',
  ],
  ['in one folder, but not the top one', [{ files: ['a'] }, { files: ['b'] }, { files: ['src/'] }, {}], 'cd'],
  ['also where one comes after another', [{}, { after: ['a'] }], 'ab'],
  ['never around a card between them', [{}, { agentId: 'ben', after: ['a'] }, { blockedBy: ['b'] }], ''],
  [
    'never so that two wait on each other',
    [{}, { agentId: 'ben' }, { after: ['b'] }, { agentId: 'ben', after: ['a'] }],
    'ac',
  ],
])('cards are bundled: %s', (_case, rows, expected) => {
  expect(bundlesOf(rows)).toBe(expected)
})

test('a bundle that was split stays so, and a card that is merged away joins none', () => {
  // a and b are held by the split bundle and c is merged into a, so only d and e are free; the
  // split bundle comes last.
  const bundles = [{ id: 'b-a', cardIds: ['a', 'b'], split: true }]
  expect(bundlesOf([{}, {}, {}, {}, {}], { bundles, merges: [{ keepId: 'a', dropId: 'c' }] })).toBe('de ab')
})

test('an estimate counts a bundle’s saving, and only the cards that will run', () => {
  const plan = ['a', 'b', 'c'].map((id, index) => entry(id, { estimateUsd: index + 1 }))
  const bundles = [{ id: 'b-a', cardIds: ['a', 'b', 'c'] }]
  const merge = { keepId: 'a', dropId: 'c', reason: '', by: 'code' } as const
  // The estimates are 1, 2 and 3 dollars, 6 in all, and the bundle brings them down to 5.25.
  // Without c, 3 becomes 2.75.
  expect(planEstimate({ plan, bundles })).toEqual({ count: 3, usd: 5.25 })
  expect(planEstimate({ plan, bundles, merges: [merge] })).toEqual({ count: 2, usd: 2.75 })
  expect(planEstimate({ plan, merges: [{ ...merge, selected: false }] })).toEqual({ count: 3, usd: 6 })
})

test('the board’s bundles leave out people’s cards, large ones and those in a bundle already', () => {
  const small = (id: string, rest: Partial<BoardCard> = {}) =>
    card(id, { assignee: 'ada', files: [`ui/${id}.ts`, 'ui/'], ...rest })
  const board = [
    small('head', { runsWith: ['rider'] }),
    small('rider'),
    small('large', { doneWhen: '1\n2\n3\n4\n5\n6\n7' }),
    ...['mine', 'too'].map(id => small(id, { assignee: 'me' })),
    ...['a', 'b', 'c'].map(id => small(id)),
  ]
  // The three cards have four different names among their files, of which three are shown.
  expect(boardBundles(board, () => 'Ada')).toEqual([
    {
      id: 'b-a',
      cardIds: ['a', 'b', 'c'],
      reason:
        'Small cards for Ada on the same files (a.ts, ui, b.ts and 1 more): one session reads them once.',
    },
  ])
})
