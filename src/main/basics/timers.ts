/** The longest wait one timer can hold, about 24.8 days; a longer one would fire at once. */
const LONGEST_MS = 2 ** 31 - 1

/**
 * Calls back after any time, however long, and gives the function that cancels it. With `keepAlive` false a
 * process that has nothing else to do ends without waiting for it.
 */
export const after = (ms: number, callback: () => void, { keepAlive = true } = {}): (() => void) => {
  let timer: NodeJS.Timeout
  const wait = (left: number) => {
    const step = Math.min(left, LONGEST_MS)
    timer = setTimeout(() => (left > step ? wait(left - step) : callback()), step)
    if (!keepAlive) timer.unref()
  }
  wait(ms)
  return () => clearTimeout(timer)
}
