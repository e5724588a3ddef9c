/**
 * Keeps the computer and the engine free for the person while a large team starts work. Starting an agent's program
 * keeps several processors busy for a moment, and takes the engine steps that it can't interrupt.
 */
import { availableParallelism } from 'node:os'
import { setImmediate as nextRound } from 'node:timers/promises'
import { after } from '../basics/timers'

let lastMoment: Promise<void> = Promise.resolve()

/** Waits for a round of the engine's loop that no other caller shares, so the window is heard between any two. */
export const ownMoment = (): Promise<void> => (lastMoment = lastMoment.then(() => nextRound()))

const STARTS_AT_ONCE = Math.max(2, Math.floor(availableParallelism() / 4))

/** A program that takes longer waits for something else than a processor. */
const LONGEST_START_MS = 2000

let starting = 0
const waiting = new Set<() => void>()

/** Waits until few enough programs are starting, and gives what tells that this one has started, or won't. */
export const mayStartProgram = (signal: AbortSignal): Promise<() => void> =>
  new Promise((resolve, reject) => {
    signal.throwIfAborted()
    const leave = (): void => {
      waiting.delete(admit)
      reject(signal.reason)
    }
    const admit = (): void => {
      waiting.delete(admit)
      signal.removeEventListener('abort', leave)
      resolve(takePlace())
    }
    if (starting < STARTS_AT_ONCE) return admit()
    waiting.add(admit)
    signal.addEventListener('abort', leave, { once: true })
  })

const takePlace = (): (() => void) => {
  let isTaken = true
  const giveBack = (): void => {
    if (!isTaken) return
    isTaken = false
    cancel()
    starting -= 1
    const [next] = waiting
    next?.()
  }
  const cancel = after(LONGEST_START_MS, giveBack)
  starting += 1
  return giveBack
}
