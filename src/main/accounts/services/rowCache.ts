/** Remembers for a moment where an AI service stands, since asking its program takes a while. */
import type { ServiceId, ServiceRow, ServiceState } from '../../../shared/channels/connection'

/** Makes the rows of one service. */
export const rowsOf =
  (id: ServiceId, installCommand: string) =>
  (state: ServiceState, rest?: Partial<ServiceRow>): ServiceRow => ({
    id,
    supported: true,
    installCommand,
    state,
    ...rest,
  })

/** A sign-in that was just confirmed is trusted for a while; anything else may change at any moment. */
const VERIFIED_FOR_MS = 60_000
const SIGNED_OUT_FOR_MS = 5_000

type Check = {
  /** What the answer depends on. Under other circumstances it doesn't count. */
  readonly key: readonly unknown[]
  readonly row: Promise<ServiceRow>
  /** Until when it is fresh; a check under way always is. */
  until: number
}

export class RowCache {
  readonly #ask: () => Promise<ServiceRow>
  readonly #keyNow: () => readonly unknown[]
  #last: Check | undefined
  /** What the newest check found, fresh or not. */
  state: ServiceState | undefined

  constructor(ask: () => Promise<ServiceRow>, keyNow: () => readonly unknown[]) {
    this.#ask = ask
    this.#keyNow = keyNow
  }

  /** Asks the service unless there is a fresh answer or one on its way; with `force` in any case. */
  row(force = false): Promise<ServiceRow> {
    const key = this.#keyNow()
    const last = this.#last
    const holds = last && last.until > Date.now() && key.every((part, at) => part === last.key[at])
    if (holds && !force) return last.row
    const check: Check = { key, row: this.#ask(), until: Infinity }
    this.#last = check
    check.row.then(
      ({ state }) => {
        this.state = state
        check.until = Date.now() + (state === 'connected' ? VERIFIED_FOR_MS : SIGNED_OUT_FOR_MS)
      },
      () => {
        check.until = 0
      },
    )
    return check.row
  }

  /** For when something was done that changes the answer. */
  forget(): void {
    this.#last = undefined
  }
}
