/*
 * Checks that part seconds are dropped, hours appear from 3,600,000 ms on and a negative run reads
 * as zero.
 */
import { expect, test } from 'vitest'
import { elapsed } from './agentsPage'

test.each([
  [42_999, '0:42'],
  [725_000, '12:05'],
  [3_600_000, '1:00:00'],
  [3_729_000, '1:02:09'],
  [-5000, '0:00'],
])('a run of %i ms shows %s', (ms, clock) => expect(elapsed(ms)).toBe(clock))
