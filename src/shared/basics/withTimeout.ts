/** Waits for work at most so long. It gives nothing when the time runs out or the work fails. */
export const withTimeout = async <T>(work: Promise<T>, ms: number): Promise<T | undefined> => {
  let timer: ReturnType<typeof setTimeout> | undefined
  const timeUp = new Promise<undefined>(resolve => {
    timer = setTimeout(resolve, ms, undefined)
  })
  try {
    return await Promise.race([work, timeUp])
  } catch {
    // Whoever only waits so long can go on without the result.
    return undefined
  } finally {
    clearTimeout(timer)
  }
}
