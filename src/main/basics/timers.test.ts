/*
 * Runs `after` on a fake clock, with waits below and above what one timer can hold, and on real
 * timers to count those that keep the process alive.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { after } from './timers'

const DAY_MS = 24 * 60 * 60 * 1000

afterEach(() => {
  vi.useRealTimers()
})

// 24 days fit in one timer. 25 days are 2,160,000,000 ms, which is over 2,147,483,647, so a second
// timer waits the remaining 12,516,353 ms.
test.each([1, 24, 25, 100])('calls back after %i days and not before', days => {
  vi.useFakeTimers()
  const callback = vi.fn()
  const cancelled = vi.fn()
  after(days * DAY_MS, callback)
  const cancel = after(days * DAY_MS, cancelled)
  vi.advanceTimersByTime(days * DAY_MS - 1)
  expect(callback).not.toHaveBeenCalled()
  cancel()
  vi.advanceTimersByTime(1)
  expect(callback).toHaveBeenCalledOnce()
  vi.advanceTimersByTime(100 * DAY_MS)
  expect(callback).toHaveBeenCalledOnce()
  expect(cancelled).not.toHaveBeenCalled()
})

test('keeps the process alive unless asked not to', () => {
  const alive = () => process.getActiveResourcesInfo().filter(name => name === 'Timeout').length
  const before = alive()
  const cancels = [after(DAY_MS, () => {}), after(DAY_MS, () => {}, { keepAlive: false })]
  expect(alive()).toBe(before + 1)
  for (const cancel of cancels) cancel()
  expect(alive()).toBe(before)
})
