/**
 * What packages wait for on a walk's computer, such as the next attempt to reach a server, passes with the walk's time,
 * too. What runs on none of them waits as usual.
 */
import { clock } from './clock'
import { homes } from './home'

const { setTimeout: realTimeout, setInterval: realInterval, clearTimeout: realClear } = globalThis

type Callback = (...args: readonly unknown[]) => void

class OwnTimer {
  readonly #wait: () => () => void
  #cancel: () => void

  constructor(ms: number, callback: () => void, repeats: boolean) {
    this.#wait = () =>
      clock.timers.after(ms, () => {
        if (repeats) this.refresh()
        callback()
      })
    this.#cancel = this.#wait()
  }

  refresh(): this {
    this.cancel()
    this.#cancel = this.#wait()
    return this
  }
  cancel(): void {
    this.#cancel()
  }
  ref(): this {
    return this
  }
  unref(): this {
    return this
  }
}

const own =
  (real: (callback: Callback, ms?: number, ...args: unknown[]) => unknown, repeats: boolean) =>
  (callback: Callback, ms = 0, ...args: unknown[]): unknown =>
    homes.getStore() && ms > 0
      ? new OwnTimer(ms, () => callback(...args), repeats)
      : real(callback, ms, ...args)

const clear = (timer: unknown): void => {
  if (timer instanceof OwnTimer) timer.cancel()
  else realClear(timer as NodeJS.Timeout)
}

export const OWN_TIMERS = {
  setTimeout: own(realTimeout as never, false),
  setInterval: own(realInterval as never, true),
  clearTimeout: clear,
  clearInterval: clear,
}
