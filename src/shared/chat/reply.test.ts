/*
 * Checks that what withReply writes at the head of a message is read back by splitReply, and how
 * preview and firstLine shorten text.
 */
import { expect, test } from 'vitest'
import type { ReplyRef } from './reply'
import { firstLine, preview, splitReply, withReply } from './reply'

const long = 'x'.repeat(700)

// The fourth entry is given only where something is lost on the way: text past 600 characters,
// brackets and line breaks in names, each turned into a space, or an author without a messageId.
test.each<[to: ReplyRef, words: string, sent: string, back?: ReplyRef]>([
  [
    { text: 'Fix the header', author: 'You', messageId: 'm1' },
    'Why?',
    '> [You](#msg-m1):\n> Fix the header\n\nWhy?',
  ],
  [
    { text: ` ${long} `, author: 'A [b]\nc', messageId: 'm1' },
    '',
    `> [A  b  c](#msg-m1):\n> ${'x'.repeat(600)}…\n\n`,
    { text: `${'x'.repeat(600)}…`, author: 'A  b  c', messageId: 'm1' },
  ],
  [{ text: 'two\n\nlines', author: 'You' }, 'Yes', '> two\n> \n> lines\n\nYes', { text: 'two\n\nlines' }],
  [
    { text: '', image: { name: 'a].png', path: '/p/(1).png' } },
    'This one',
    '> [Image: a .png](/p/(1).png)\n\nThis one',
    { text: '', image: { name: 'a .png', path: '/p/(1).png' } },
  ],
])('a reply to %o travels in the text and comes back', (to, words, sent, back = to) => {
  expect(withReply(to, words)).toBe(sent)
  expect(splitReply(sent)).toEqual({ to: back, words })
})

// A quote needs "> " with its space on each line, and a blank line or the end after it.
test.each(['just words', '> quoted\nand on', '>no blank\n\nwords', ''])('"%s" answers nothing', text => {
  expect(splitReply(text)).toEqual({ words: text })
})

// The cut falls at the last space within 60 characters, but not before half of them: 70 times y
// has no space, so 30 remain.
test('a preview is one line of plain words', () => {
  expect(preview('## A **b**\n```\nx\n```\n[c](d) ![e](f)')).toBe('A b code c e')
  expect(preview('y'.repeat(70))).toBe(`${'y'.repeat(30)}…`)
  expect(preview('word '.repeat(20))).toBe(`${'word '.repeat(11)}word…`)
  expect(firstLine('\n```ts\n> hello')).toBe('hello')
  expect(firstLine('```')).toBe('')
})
