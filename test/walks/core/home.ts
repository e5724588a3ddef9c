/**
 * Several computers in one process. Whatever runs within `homes.run(home, …)`, and all that comes of it, has that
 * computer's date, and its line to the network.
 */
import { AsyncLocalStorage } from 'node:async_hooks'
import type { Line } from './line'

export type Home = {
  readonly line: Line
  /** By how many milliseconds its clock is fast. */
  ahead: number
}

/** Nothing in a walk with one computer. */
export const homes = new AsyncLocalStorage<Home | undefined>()
