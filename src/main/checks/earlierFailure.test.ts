/*
 * Checks that `sameFailure` looks past times, counts and passing tests but not past another
 * failing test or another message.
 */
import { expect, test } from 'vitest'
import { sameFailure } from './earlierFailure'

const BROKEN = 'FAIL a.test.ts\n  Expected 3 to be 4\nTests  1 failed | 9 passed (10)\nDuration  1.20s'

test.each([
  ['nothing at all', '', '', true],
  ['the same at another time', BROKEN, BROKEN.replace('1.20s', '950 ms'), true],
  [
    'another test that passes',
    BROKEN,
    `✓ b.test.ts (2 tests) 5ms\n${BROKEN.replace('9 passed (10', '11 passed (12')}`,
    true,
  ],
  ['another test that fails', BROKEN, `FAIL b.test.ts\n${BROKEN}`, false],
  ['another reason', BROKEN, BROKEN.replace('Expected', 'Received'), false],
  [
    'a long one that begins later',
    `${'Odd\n'.repeat(3000)}${BROKEN}`,
    `Even\n${'Odd\n'.repeat(2999)}${BROKEN}`,
    true,
  ],
])('%s: %#', (_, before, now, isSame) => {
  // Each output keeps its last 12,000 characters. In the last case that cuts off "Even", so both
  // begin among the "Odd" lines.
  expect(sameFailure(now.slice(-12_000), before.slice(-12_000))).toBe(isSame)
})
