/*
 * Puts several owners through one `Hold` on a fake clock and compares what each hears and does, in
 * order.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { Hold } from './hold'

afterEach(() => vi.useRealTimers())

const line = () => {
  vi.useFakeTimers()
  const hold = new Hold()
  const seen: string[] = []
  const use = (owner: string, { ms = 0, signal }: { ms?: number; signal?: AbortSignal } = {}): void =>
    void hold
      .use(
        { owner, name: owner, signal, onWait: holder => seen.push(`${owner} waits for ${holder}`) },
        () => {
          seen.push(`${owner} uses it`)
          return new Promise(done => setTimeout(done, ms))
        },
      )
      .catch((error: Error) => seen.push(`${owner}: ${error.message}`))
  const after = async (ms: number): Promise<readonly string[]> => {
    await vi.advanceTimersByTimeAsync(ms)
    // Empties the record as it is read, so each expectation covers only what happened since the
    // last one.
    return seen.splice(0)
  }
  return { hold, use, after }
}

test('agents get the browser in the order they asked, with all their calls, unless they are stopped', async () => {
  const { hold, use, after } = line()
  const stop = new AbortController()
  use('a')
  await after(0)
  use('b', { signal: stop.signal })
  // The second call of `c` waits too but isn't announced, and both of its calls start together
  // once `a` lets go.
  for (const owner of ['c', 'd', 'c']) use(owner)
  expect(await after(0)).toEqual(['b waits for a', 'c waits for a', 'd waits for a'])
  stop.abort()
  expect(await after(0)).toEqual(['b: Stopped while waiting for the browser.'])
  hold.release('a')
  expect(await after(0)).toEqual(['c uses it', 'c uses it'])
  hold.release('d')
  expect(await after(0)).toEqual(['d: Stopped while waiting for the browser.'])
})

test('a holder is passed over after 90 idle seconds, which begin when its call ends', async () => {
  const { use, after } = line()
  use('a', { ms: 100_000 })
  await after(0)
  use('b')
  // The call of `a` ends at 100 seconds. At 190 it has been idle for exactly 90, which isn't
  // longer than the limit, so `b` gets its turn at the next look, at 200.
  expect(await after(190_000)).toEqual(['b waits for a'])
  expect(await after(10_000)).toEqual(['b uses it'])
  await after(91_000)
  use('c')
  expect(await after(0)).toEqual(['c uses it'])
})
