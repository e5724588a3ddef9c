/*
 * Pins the wording of money, tokens, minutes and blockedCallText at the values where their output
 * changes form, and for calls that can't be parsed.
 */
import { expect, test } from 'vitest'
import { minutes } from '../sprintFormats'
import { blockedCallText } from '../../../shared/tasks/blockedCall'
import { money, tokens } from './figures'

test('figures change their form at the edges', () => {
  expect([undefined, 0.004, 9.999, 10.5].map(usd => money(usd))).toEqual(['', '', '$10.00', '$11'])
  // 400 rounds down to 0k, and 999,999 is still below a million, so it reads 1000k.
  expect([0, 400, 999_999, 1_240_000].map(count => tokens(count))).toEqual([
    '',
    '0k tokens',
    '1000k tokens',
    '1.2M tokens',
  ])
  expect([59.6, 60].map(minutes)).toEqual(['60 min', '1.0 h'])
})

test.each([
  ['Bash {"command":"rm -rf build"}', 'rm -rf build'],
  ['Write {"content":"x","file_path":"a b.md"}', 'Write a b.md'],
  ['Write {cut', 'Write {cut'],
  ['Stop', 'Stop'],
])('the blocked call %s', (call, text) => expect(blockedCallText(call)).toBe(text))
