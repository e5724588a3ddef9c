/**
 * The time of a walk. Only the walk moves it: the date, and with it whatever the engine has wait. So a week passes in
 * milliseconds, a computer can sleep, and its clock can be wrong.
 */
import { vi } from 'vitest'
import { type Home, homes } from './home'

type Wait = { readonly due: number; readonly callback: () => void; readonly home: Home | undefined }

/** In milliseconds for which the computer was awake. What waits goes by that, and not by the date. */
let awake = 0
const waits = new Set<Wait>()

/** In how many parts time passes. What comes due within one of them does so at its end, as on a busy computer. */
const PARTS = 24

/** In the place of the engine's own `after`. */
const after = (ms: number, callback: () => void): (() => void) => {
  const wait = { due: awake + ms, callback, home: homes.getStore() }
  waits.add(wait)
  return () => void waits.delete(wait)
}

/** The date as the computer has it on which this is asked. */
const dateOf = (Shared: DateConstructor): DateConstructor =>
  class extends Shared {
    constructor(...parts: readonly unknown[]) {
      super(...((parts.length ? parts : [Shared.now() + ahead()]) as [number]))
    }
    static override now(): number {
      return Shared.now() + ahead()
    }
  } as DateConstructor

const ahead = (): number => homes.getStore()?.ahead ?? 0

export const clock = {
  /** The module that the engine gets in the place of its timers. */
  timers: { after },

  /** Begins anew, with nothing that waits. */
  start: (date: string | number): void => {
    waits.clear()
    vi.useFakeTimers({ toFake: ['Date'], now: new Date(date) })
    globalThis.Date = dateOf(Date)
  },
  stop: (): void => {
    waits.clear()
    vi.useRealTimers()
  },

  /** Time passes while the computer is awake. `settle` waits for all that comes of it. */
  pass: async (ms: number, settle: () => Promise<void>, parts = PARTS): Promise<void> => {
    const end = awake + ms
    while (awake < end) {
      const first = Math.min(end, ...[...waits].map(({ due }) => due))
      const next = Math.min(end, Math.max(first, awake + ms / parts))
      vi.setSystemTime(Date.now() + Math.max(0, next - awake))
      awake = Math.max(awake, next)
      const due = [...waits].filter(wait => wait.due <= awake).toSorted((a, b) => a.due - b.due)
      for (const wait of due) {
        // One that came due before may have cancelled it.
        if (waits.delete(wait)) homes.run(wait.home, wait.callback)
      }
      await settle()
      if (!due.length && next === end) return
    }
  },

  /** The computer sleeps, or somebody sets its clock: nothing that waits comes any nearer. */
  shift: (ms: number): void => void vi.setSystemTime(Date.now() + ms),

  /** Nothing that waits on this computer goes on: the app was ended. */
  forget: (): void => {
    for (const wait of waits) if (wait.home === homes.getStore()) waits.delete(wait)
  },
  /** How long the computer has been awake, in milliseconds, whatever its clock says. */
  get awake(): number {
    return awake
  },
  get waiting(): number {
    return waits.size
  },
}
