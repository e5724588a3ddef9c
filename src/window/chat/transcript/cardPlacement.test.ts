/*
 * Checks how replies are cut into blocks and which block a card lands under, from the splitting
 * itself up to whole placements.
 */
import { expect, test } from 'vitest'
import { lastLines, mentions, ownText, placeCards, splitBlocks } from './cardPlacement'

/**
 * Gives the block index for one card in one reply, or undefined if it isn't placed.
 */
const place = (text: string, keys: readonly string[] = ['abc12345', 'Fix login']) =>
  placeCards([{ id: 'r', text }], [{ id: 'c', keys }]).placed.get('c')?.block

test('a reply is cut into paragraphs, items, headings and code', () => {
  const text = 'One\ntwo\n\n## Head\nText\n- a\n  more\n- b\n```\ncode\n\n- no item\n```\nend\n```\nopen'
  expect(splitBlocks(text)).toEqual([
    'One\ntwo',
    '## Head',
    'Text',
    '- a\n  more',
    '- b',
    '```\ncode\n\n- no item\n```',
    'end',
    '```\nopen',
  ])
  expect(lastLines(text)).toEqual([2, 4, 5, 7, 8, 13, 14, 16])
})

// Indexes count every block, even those that can't hold a card: the code block is 0, so the
// sentence after it is 1.
test.each([
  ['First FIX LOGIN.\n\nThen abc12345.', 0],
  ['Hello.\n\n- one\n- abc12345', 2],
  ['```\nabc12345\n```\n\nIt is abc12345.', 1],
  ['Prefix logins.\n\n- **Fix login**: soon', 1],
  ['> abc12345\n\nSomething else.', undefined],
  ['- a\n> abc12345', undefined],
  ['# abc12345\n\n    abc12345\n\n| abc12345 |\n\n<p>abc12345</p>\n\n~~~\nabc12345\n~~~', undefined],
])('finds the place of a card in %j', (text, block) => {
  expect(place(text)).toBe(block)
})

test('a card goes to the first reply that names it, and only once', () => {
  const replies = [
    { id: 'r1', text: 'Nothing.' },
    { id: 'r2', text: 'The Waitlist.' },
    { id: 'r3', text: 'waitlist' },
  ]
  // c2 has the same keys as c1 and is left over; both keys of c3 are under three characters.
  const cards = ['c1', 'c2', 'c3'].map(id => ({ id, keys: id === 'c3' ? ['ab', ''] : ['Waitlist'] }))
  const { placed, rest } = placeCards(replies, cards)
  expect([...placed]).toEqual([['c1', { replyId: 'r2', block: 0 }]])
  expect(rest).toEqual(['c2', 'c3'])
  expect(mentions('a b', ' b ')).toBe(false)
  expect(ownText('- > quoted')).toBe('- > quoted')
})
