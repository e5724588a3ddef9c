/*
 * Checks that typed turns are rounded, kept in range, or replaced by the default.
 */
import { expect, test } from 'vitest'
import { clampTurns } from './turns'

test.each([
  ['500', 200],
  ['7', 10],
  ['12.6', 13],
  [' ', 60],
  ['many', 60],
])('"%s" typed comes to %i turns', (typed, turns) => {
  expect(clampTurns(typed)).toBe(turns)
})
