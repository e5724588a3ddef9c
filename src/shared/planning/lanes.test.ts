/*
 * The first table runs `planLanes` and compares its rounds and wait texts. The later tests cover
 * the ordering by `topo` and the counts that `lanesPreview` gives once merges and splits are
 * applied. Lanes are reduced to joined ids, so "AB C" means A and B in one round and C in the
 * next.
 */
import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import type { LaneCard } from './lanes'
import { planLanes } from './lanes'
import { lanesPreview, lanesText, topo } from './lanesPreview'

const lane = (id: string, files?: string[], after?: string[]): LaneCard => ({ id, title: id, files, after })
const ids = (lanes: readonly LaneCard[]): string => lanes.map(({ id }) => id).join('')

// In the second row B lists no files and runs alone, so C, which clashes with A, opens a third
// round while D still joins A. In the third row A's round is merely full, which leaves no wait
// text.
test.each<[string, LaneCard[], number, string, string[]]>([
  [
    'a shared file',
    [lane('A', ['x/menu.md']), lane('B', ['b']), lane('C', ['x/'])],
    3,
    'AB C',
    ['after “A” (both touch menu.md)'],
  ],
  [
    'no files',
    [lane('A', ['a']), lane('B'), lane('C', ['a']), lane('D', ['d'])],
    3,
    'AD B C',
    ['after “A” (no files listed)', 'after “A” (both touch a)'],
  ],
  [
    'a full round',
    [lane('A', ['a']), lane('B', ['b']), lane('C', ['b'])],
    1,
    'A B C',
    ['after “B” (both touch b)'],
  ],
  [
    'waits, but not for later cards',
    [lane('A', ['a'], ['C']), lane('B', ['b'], ['A']), lane('C', ['c'])],
    3,
    'AC B',
    [],
  ],
])('lanes with %s', (_, cards, slots, rounds, waits) => {
  const lanes = planLanes(cards, slots)
  expect([lanes.rounds.map(ids).join(' '), [...lanes.waits.values()]]).toEqual([rounds, waits])
})

test('lanes come after those they wait for, also in a loop', () => {
  // Entering at A takes it off the list first, so C finds nothing to wait for and goes before A;
  // the unknown id is passed over.
  expect(ids(topo([lane('A', [], ['C', 'gone']), lane('B'), lane('C', [], ['A'])]))).toBe('CAB')
})

test('the preview follows waits through merges and splits', () => {
  const none = { merges: [], bundles: [], splits: [] }
  const child = (file: string, after: number[]) => ({
    title: file,
    problem: '',
    solution: '',
    doneWhen: '',
    files: [file],
    after,
  })
  const splits = [{ cardId: 'big', children: [child('1', []), child('2', [0]), child('3', [0])] }]
  const on = (id: string, ...blockedBy: string[]) => card(id, { files: [id], blockedBy })
  const doing = card('doing', { column: 'doing' })

  expect(lanesText(lanesPreview([on('a', 'doing'), on('b'), doing], none))).toBe(
    '2 cards; up to 2 can run at once',
  )
  expect(lanesText(lanesPreview([on('big')], { ...none, splits }))).toBe(
    '1 cards → 3; up to 2 can run at once (was 1)',
  )
  // Card `a` waits for all three children of `big`, so the rounds hold 1, 2 and 1 cards.
  expect(lanesPreview([on('big'), on('a', 'big')], { ...none, splits }).after).toEqual({
    cards: 4,
    parallel: 2,
  })
  // `b` folds into `a`, so `c` now waits for `a` and the two run one after the other.
  const merged = lanesPreview([on('a'), on('b'), on('c', 'b')], {
    ...none,
    merges: [{ cardIds: ['a', 'b'] }],
  })
  expect(lanesText(merged)).toBe('3 cards → 2; up to 1 can run at once (was 2)')
})
