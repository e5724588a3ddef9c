/*
 * Runs the small text helpers, the check for account errors and the timed wait on fixed inputs,
 * with no state shared between tests.
 */
import { expect, test } from 'vitest'
import { accountProblem } from '../accounts/apiErrors'
import { CLARIFY_HEADER, withClarifyHeader } from '../chat/clarify'
import { clip } from './cutText'
import { withTimeout } from './withTimeout'
import { andList, plural } from './words'

// The same opening can go either way: "Quota exceeded" counts with a plan and billing behind it,
// but not for requests per minute.
test.each([
  ['Invalid API Key', true],
  ['error: invalid x-api-key', true],
  ['OAuth token has expired', true],
  ['authentication_error', true],
  ['Authentication required\nChatGPT is signed out. Sign in again under Connect your AI.', true],
  ['Quota exceeded. Check your plan and billing details.', true],
  ['Quota exceeded for requests per minute', false],
  ['Rate limit reached', false],
  [undefined, false],
])('whether only the account can fix %j', (error, isProblem) => {
  expect(accountProblem(error)).toBe(isProblem)
})

test('small words', () => {
  expect([[], ['A'], ['A', 'B'], ['A', 'B', 'C']].map(andList)).toEqual(['', 'A', 'A and B', 'A, B and C'])
  expect([plural(1), plural(0)]).toEqual(['1 card', '0 cards'])
  expect([clip('abcd', 4), clip('abcdef', 4)]).toEqual(['abcd', 'abcd\n… (2 more characters)'])
  // It already has the header, so the second call below shows that none is added twice.
  const answer = `${CLARIFY_HEADER}\n\nIt is late.`
  expect([withClarifyHeader(' It is late. '), withClarifyHeader(answer)]).toEqual([answer, answer])
})

test('a wait ends with the result, the time or the failure', async () => {
  expect(await withTimeout(Promise.resolve(1), 1000)).toBe(1)
  // This promise never settles, so only the 1 ms limit can end the wait.
  expect(await withTimeout(new Promise(() => undefined), 1)).toBeUndefined()
  expect(await withTimeout(Promise.reject(new Error('no')), 1000)).toBeUndefined()
})
