import type { Bridge } from '../../../bridge'

declare global {
  /** Put in place before the page's own scripts run. */
  var app: Bridge
}

/** The window's one way to the engine and the system. */
export const api = globalThis.app
