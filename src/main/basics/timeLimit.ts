/** A sleep costs what runs at most one of them. */
const PARTS = 10

/**
 * Calls back once something has had so much time to run, and gives the function that cancels it. On macOS and Windows, and
 * in a virtual machine that was paused, a timer also counts the time for which the computer slept, and nothing ran. So the
 * time is counted in parts. What ended meanwhile is heard of before the next part is over.
 */
export const timeLimit = (ms: number, callback: () => void): (() => void) => {
  let timer: NodeJS.Timeout
  const wait = (parts: number): void => {
    timer = setTimeout(() => (parts > 1 ? wait(parts - 1) : callback()), ms / PARTS)
  }
  wait(PARTS)
  return () => clearTimeout(timer)
}
