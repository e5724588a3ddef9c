import { setTimeout as wait } from 'node:timers/promises'

/** What the browser says between two documents of a page. */
const INACTIVE = 'Not attached to an active page'

const RETRY_MS = 20
const TRIES = 250

/** Gives a page an order that it can't take while it changes its document; it can a moment later. */
export const onceActive = async <Result>(order: () => Promise<Result>): Promise<Result> => {
  for (let tries = 1; ; tries++) {
    try {
      return await order()
    } catch (error) {
      const between = error instanceof Error && error.message.includes(INACTIVE)
      if (!between || tries === TRIES) throw error
      await wait(RETRY_MS)
    }
  }
}
