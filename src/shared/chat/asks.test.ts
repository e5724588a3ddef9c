/*
 * Checks the counts for mixed lists and prose, and that three requests make a long one.
 */
import { expect, test } from 'vitest'
import { countAsks, isLongRequest } from './asks'

// "fix login" and "fix login!" share a key, so four items count as three. Beside a list, "Thanks a
// lot" is dropped but a question stays.
test.each<[string, number, number]>([
  ["Hi\nHere's what I need:\r\nFix the login page\r\nAdd dark mode\nUpdate the docs", 3, 0],
  [
    '- Fix the login page\n- Add dark mode\nThanks a lot\nCan you check the footer?\n  - Update the docs',
    3,
    1,
  ],
  ['1) fix login\n2. fix login!\n- [x] done thing\n[ ] open thing', 3, 0],
  ['Refactor\nThank you\n## The next things\n-\n- \n\n', 0, 0],
  ['Who is it?\nWhat is it?\nWhere is it?\nWhy is it?', 0, 4],
])('%j asks for %i things and has %i questions', (text, asks, questions) => {
  const found = countAsks(text)
  expect([found.asks.length, found.questions.length]).toEqual([asks, questions])
  expect(isLongRequest(text)).toBe(asks >= 3)
})
