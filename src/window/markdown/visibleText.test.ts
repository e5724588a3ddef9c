/*
 * Checks that a step keeps ordinary line breaks, while 60 in a row become a counted mark.
 */
import { expect, test } from 'vitest'
import { visibleStep } from './visibleText'

test.each([
  ['npm test &&\n  git push', 'npm test &&\n  git push'],
  [`npm test${'\n'.repeat(60)}git push`, 'npm test\n[60 blanks]\ngit push'],
])('%j is shown as %j', (step, shown) => {
  expect(visibleStep(step)).toBe(shown)
})
