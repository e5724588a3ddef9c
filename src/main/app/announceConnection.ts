/** Spreads the news of the connection. */
import type { ConnectionStatus } from '../../shared/accounts/connection'
import { connectionStatus } from '../accounts/connectionStatus'
import { readClaudePlan } from '../accounts/plans'
import { forgetClaudeCheck } from '../accounts/services/claudeRow'
import { send } from './send'
import { offices } from './state'

/** After a change: everyone hears how the connection stands now, and what waited for it goes on. */
export const announceConnection = async (): Promise<ConnectionStatus> => {
  const status = await showConnection()
  goOnSignedIn()
  return status
}

/** What waits for a sign-in goes on. */
export const goOnSignedIn = (): void => {
  for (const office of offices.values()) office.signedInAgain()
}

const CHECKED_AGAIN_MS = 30_000
let checkedAt = 0

/** An agent was turned away, so the window may show a sign-in that is gone. Many are at once. */
export const checkConnection = (): void => {
  if (Date.now() - checkedAt < CHECKED_AGAIN_MS) return
  checkedAt = Date.now()
  forgetClaudeCheck()
  showConnection().catch((error: unknown) => console.error("Couldn't check the connection", error))
}

/** Brings the window, and what is known of the plans, up to date. */
export const showConnection = async (): Promise<ConnectionStatus> => {
  const status = await connectionStatus()
  send('connection:changed', status)
  await readClaudePlan()
  return status
}
