/*
 * Checks which day comes before the time, with now at five past midnight, so that six minutes
 * earlier is already yesterday and tomorrow gets its date.
 */
import { expect, test } from 'vitest'
import { clockTime } from './format'
import { when } from './when'

const NOW = new Date(2026, 2, 30, 0, 5).getTime()

test.each([
  [new Date(2026, 2, 30, 0, 1), ''],
  [new Date(2026, 2, 29, 23, 59), 'Yesterday '],
  [new Date(2026, 2, 28, 23, 59), 'Mar 28, '],
  [new Date(2026, 2, 31), 'Mar 31, '],
  [new Date(2025, 11, 14), 'Dec 14, '],
])('%s begins with "%s"', (date, day) => {
  expect(when(date.getTime(), NOW)).toBe(day + clockTime(date.getTime()))
})
