/** Reads where the AI services stand, and lets the whole app follow. */
import type { ServiceRow } from '../../shared/channels/connection'
import { connectionStatus } from '../accounts/connectionStatus'
import { claudeWindows, notePlanRows } from '../accounts/plans'
import { followConnected, serviceLimits } from '../accounts/services/following'
import { aiRows } from '../accounts/services/services'
import { announceConnection, showConnection } from './announceConnection'
import { send } from './send'
import { app, offices } from './state'

/** Whether the plan that the team runs on was signed out when the window last heard of it. */
let wasLost = false

/** With `check` every service is asked anew. */
export const readServices = async (check: boolean): Promise<readonly ServiceRow[]> => {
  const rows = await aiRows(check)
  const { connected, subscriptionLost = false } = await connectionStatus()
  notePlanRows(rows)
  if (followConnected(rows, connected)) await announceDefaultRuntime()
  else if (subscriptionLost !== wasLost) await showConnection()
  wasLost = subscriptionLost

  const limits = serviceLimits(rows, connected)
  // Those of a service that the team has left would stand until Claude's next turn.
  if (limits || app.account.limits?.service) {
    app.account = { ...app.account, limits: limits ?? null }
    send('account:changed', app.account)
  }
  return rows.map(row =>
    row.id === 'claude' && row.state === 'connected' ? { limits: claudeWindows(), ...row } : row,
  )
}

/** Agents without a runtime of their own move to the new default, and then everyone hears of it. */
export const announceDefaultRuntime: typeof announceConnection = () => {
  for (const office of offices.values()) office.takeInChoice()
  return announceConnection()
}
