/**
 * Without Claude, the team follows a service that is connected. Whether Claude can be used is for the connection to
 * say: on an API key or a cloud account it works, though its row isn't "connected".
 */
import type { AccountLimits } from '../../../shared/accounts/accounts'
import { SUBSCRIPTIONS, type SubscriptionRuntime } from '../../../shared/accounts/connection'
import { serviceOfRuntime } from '../../../shared/accounts/plans'
import { isReady } from '../../../shared/accounts/services'
import type { ServiceRow } from '../../../shared/channels/connection'
import { getConfig, setDefaultRuntime } from '../connection'

/** Makes the first service that is ready the default, unless the default is. Gives the runtime that it moved to. */
export const followConnected = (
  rows: readonly ServiceRow[],
  claudeWorks: boolean,
): SubscriptionRuntime | undefined => {
  // One check that failed says nothing of Claude's sign-in, and the move would outlast it.
  if (claudeWorks || rows.some(({ id, state }) => id === 'claude' && state === 'problem')) return undefined
  const ready = SUBSCRIPTIONS.map(({ runtime }) => runtime).filter(runtime => isReady(rowOf(runtime, rows)))
  const [first] = ready
  if (!first || ready.some(runtime => runtime === getConfig().defaultRuntime)) return undefined
  setDefaultRuntime(first)
  return first
}

/** The limits that the window shows in the place of Claude's: those of the default service. */
export const serviceLimits = (
  rows: readonly ServiceRow[],
  claudeWorks: boolean,
): AccountLimits | undefined => {
  const { defaultRuntime } = getConfig()
  const row = defaultRuntime && rowOf(defaultRuntime, rows)
  if (claudeWorks || row?.state !== 'connected' || !row.limits?.length) return undefined
  return { subscription: row.plan ?? '', service: row.id, windows: row.limits, at: Date.now() }
}

const rowOf = (runtime: SubscriptionRuntime, rows: readonly ServiceRow[]) =>
  rows.find(({ id }) => id === serviceOfRuntime(runtime))
