/** The channels of how Claude is reached, and of what is known of the person's plans. */
import { isConnectionMethod } from '../../shared/accounts/connection'
import { sum } from '../../shared/basics/lists'
import { isRecord, isText } from '../../shared/basics/shapes'
import { claudeLogout, signedInPlan } from '../accounts/services/claudeRow'
import { claudeLogin, claudeLoginInTerminal } from '../accounts/services/claudeSignIn'
import { getConfig, saveConfig, setApiKey, setDefaultRuntime } from '../accounts/connection'
import { connectionStatus } from '../accounts/connectionStatus'
import { testConnection } from '../accounts/testConnection'
import { announceConnection } from '../app/announceConnection'
import { announceDefaultRuntime } from '../app/readServices'
import { app, offices } from '../app/state'
import { handle } from './channels'

/**
 * Answers how Claude is reached and changes it. Each handler that changes the connection finishes
 * the change first and then returns the announcement, so the request ends only when the
 * announcement does. When the change throws, nothing is announced and the error goes back to the
 * caller.
 */
export const registerConnection = (): void => {
  handle('account:get', () => app.account)
  handle('connection:get', async () => ({ config: getConfig(), status: await connectionStatus() }))
  handle('connection:test', testConnection)
  handle('connection:loginTerminal', claudeLoginInTerminal)
  handle('connection:plan', signedInPlan)

  handle('connection:waiting', () => {
    // Offices that count zero drop out, so the length is the number of projects with waiting
    // tasks: counts of 2, 0 and 3 give 5 tasks in 2 projects.
    const counts = [...offices.values()].map(office => office.countAtLimit()).filter(Boolean)
    return { tasks: sum(counts), projects: counts.length }
  })

  handle('connection:set', config => {
    // A config without a method is checked as 'claude' and passes, but it is saved as it came,
    // with no method filled in.
    if (!isRecord(config) || !isConnectionMethod(config.method ?? 'claude')) {
      throw new Error("This connection can't be saved.")
    }
    saveConfig(config)
    return announceConnection()
  })

  handle('connection:apiKey', async (key, extraEnv) => {
    // An extraEnv that isn't text is left out rather than refused.
    await setApiKey(key, isText(extraEnv) ? extraEnv : undefined)
    return announceConnection()
  })

  handle('connection:defaultRuntime', runtime => {
    setDefaultRuntime(runtime)
    return announceDefaultRuntime()
  })

  handle('connection:login', async billing => {
    await claudeLogin(billing)
    return announceConnection()
  })

  handle('connection:logout', async () => {
    await claudeLogout()
    return announceConnection()
  })
}
