import { after } from './timers'

/** Calls back at once, and from then on at most once in so long. The last call is never lost. */
export const throttled = (ms: number, callback: () => void): (() => void) => {
  let isResting = false
  let isDue = false
  const call = (): void => {
    isDue = isResting
    if (isResting) return
    isResting = true
    const goOn = (): void => {
      isResting = false
      if (isDue) call()
    }
    after(ms, goOn, { keepAlive: false })
    callback()
  }
  return call
}
