/*
 * Pins down the wording of the message that carries review comments, and whom they are meant for
 * by default.
 */
import { expect, test } from 'vitest'
import { lastAuthor, reviewMessage } from './reviewText'

test('comments become one message, each with its line cut short', () => {
  // Without its indent the line has 107 characters. The message keeps 80: “return ” takes 7, which
  // leaves 73 of the x.
  const code = `    return ${'x'.repeat(100)}`
  const message = reviewMessage([
    { path: 'src/a.ts', line: 3, code, text: 'Why?' },
    { path: 'b.md', line: 1, code: '', text: 'Say more' },
  ])
  expect(message.split('\n').slice(1)).toEqual([
    '',
    `- src/a.ts:3 (\`return ${'x'.repeat(73)}\`): Why?`,
    '- b.md:1 (``): Say more',
  ])
})

test('a message that may be read elsewhere says where the changes are', () => {
  const first = (place?: string) => reviewMessage([], place).split('.')[0]
  expect(first()).toBe('Review comments on your changes')
  expect(first('fix/menu')).toBe('Review comments on your changes on the branch fix/menu')
  // Forty hexadecimal digits are taken for a commit and cut to ten. Other names count as branches.
  expect(first('0123456789'.repeat(4))).toBe('Review comments on your changes in commit 0123456789')
})

test('the comments go to whoever wrote one of the files last', () => {
  const output = (path: string, agentId: string, at: number) => ({ path, agentId, at, tool: 'Write' })
  const outputs = [
    output('/p/a', 'ada', 1),
    output('/p/b', 'ben', 3),
    output('/p/c', 'cas', 5),
    output('/p/a', 'dov', 2),
  ]
  // “cas” wrote last of all, at 5, but to a file outside the set, so “ben” at 3 wins.
  expect(lastAuthor(outputs, new Set(['/p/a', '/p/b']))).toBe('ben')
  expect(lastAuthor(outputs, new Set(['/p/a']))).toBe('dov')
  expect(lastAuthor(outputs, new Set(['/p/d']))).toBeUndefined()
})
