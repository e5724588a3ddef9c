/*
 * Checks the height of the paper chosen for a locale.
 */
import { expect, test } from 'vitest'
import { paperIn } from './paper'

// A region after "rg=" wins over the one beside the language.
test.each([
  ['en_US.UTF-8', 11],
  ['es-MX', 11],
  ['de_DE.UTF-8', 11.69],
  ['en_US@rg=dezzzz', 11.69],
  ['zh_Hans_CN', 11.69],
  ['C.UTF-8', 11.69],
])('the paper of %s is %s inches high', (locale, height) =>
  expect(paperIn(locale).height).toBeCloseTo(height, 2),
)
