/*
 * Fills the line with 200 starts and follows who is let in as places are given back, given up or
 * run out of time.
 */
import { setImmediate as nextRound } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { MINUTE } from '../../shared/basics/durations'
import { mayStartProgram } from './pacing'

test('programs start a few at a time; one that is stopped leaves the line, and a slow one holds up nobody', async () => {
  // `setImmediate` stays real, or `nextRound` would never return.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const started: (() => void)[] = []
  const line = Array.from({ length: 200 }, () => new AbortController())
  const ends = line.map(({ signal }) =>
    mayStartProgram(signal).then(
      tell => started.push(tell),
      () => 'left',
    ),
  )
  await nextRound()
  const atOnce = started.length
  line[atOnce]?.abort()
  started[0]?.()
  // Giving the same place back twice frees one place, hence `atOnce + 1` below.
  started[0]?.()
  await nextRound()
  expect(started).toHaveLength(atOnce + 1)
  expect(await ends[atOnce]).toBe('left')
  // Not all timers there are: another test's office may look for its folder again and again.
  await vi.advanceTimersByTimeAsync(10 * MINUTE)
  // Even with two places, 199 starts at two seconds each need about 200 seconds.
  expect(started).toHaveLength(line.length - 1)
  vi.useRealTimers()
})
