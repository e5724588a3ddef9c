/*
 * Checks how a cost reads when part of it has no known price.
 */
import { expect, test } from 'vitest'
import { spentWords } from './dollars'

// Zero lies below the 0.005 from which "at least" is used.
test.each([
  [0, false, '$0.00'],
  [1.5, false, '$1.50'],
  [0, true, 'no price known'],
  [1.5, true, 'at least $1.50'],
])('%d dollars, with more that has no price: %s', (usd, isUnpriced, words) => {
  expect(spentWords(usd, isUnpriced)).toBe(words)
})
