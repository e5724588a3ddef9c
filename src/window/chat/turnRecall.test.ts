/*
 * Checks which messages the person can find again, by what line, and where the bar leads from
 * each.
 */
import { expect, test } from 'vitest'
import { recallBar, userTurns } from './turnRecall'

const said = (id: string, text: string, ...files: readonly string[]) =>
  ({
    id,
    at: 1,
    kind: 'user',
    text,
    attachments: files.map(name => ({ name, path: name, mime: '', size: 1 })),
  }) as const

test('the person’s messages are listed by their own words, or by their first file', () => {
  // The quote in front of a reply isn't the person's own words. Message 5 has neither words nor a
  // file and is left out.
  const turns = userTurns([
    said('1', 'First\nand more'),
    { id: '2', at: 1, kind: 'assistant', text: 'Yes?' },
    said('3', '> [Juno](#msg-2):\n> Yes?\n\nNo.'),
    said('4', '> [Juno](#msg-2):\n> Yes?\n\n', 'room.png'),
    said('5', ''),
  ])
  expect(turns).toEqual([
    { id: '1', text: 'First' },
    { id: '3', text: 'No.' },
    { id: '4', text: 'room.png' },
  ])
})

// No id, or one that isn't in the list, counts as the newest message. The oldest has none before
// it and leads to itself.
test.each([
  [undefined, 'c', 'b'],
  ['c', 'c', 'b'],
  ['b', 'b', 'a'],
  ['a', 'a', 'a'],
  ['gone', 'c', 'b'],
])('from %s the bar shows %s and goes to %s', (at, shown, target) => {
  const turns = ['a', 'b', 'c'].map(id => ({ id, text: id }))
  expect(recallBar(turns, at)).toMatchObject({ shown: { id: shown }, target: { id: target } })
})
