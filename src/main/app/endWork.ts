/** What a quit ends: pending changes are written, what runs is stopped, and nothing is left behind. */
import { cancelSignIns } from '../accounts/services/serviceSignIn'
import { flushCostLog } from '../accounts/costLog'
import { stopAllDevServers } from '../checks/devServers'
import { stopLanguageServers } from '../code/servers/serverProcesses'
import { stopAllTerminals } from '../code/terminals/terminals'
import { flushSaves } from '../files/store'
import { leaveLandedSites } from '../office/landing/landedSites'
import { stopAllPreviews } from '../office/landing/previews'
import { endAgentProcesses } from '../runtimes/agentProcesses'
import { endCommands } from '../runtimes/commandGroups'
import { app, mcpHost, offices } from './state'

export const endWork = async (): Promise<void> => {
  // Has to come before the loop over offices.values() below, which opens every project still due:
  // without this, a quit would open projects just to end them.
  offices.leaveRest()
  app.selfUpdater?.stop()
  stopAllDevServers()
  stopAllPreviews()
  // Begun here but awaited further down, so the first save runs before anything is waited for.
  const signInsEnded = cancelSignIns()
  save()
  await Promise.all([app.win?.close(), stopAllTerminals(), signInsEnded])
  mcpHost.stop()

  // Agents worked on until now.
  save()
  for (const office of offices.values()) office.quit()
  await Promise.all([endAgentProcesses(), endCommands(), stopLanguageServers(), leaveLandedSites()])
  // Waits until the processes above have ended. The module is loaded only when app.release is set.
  if (app.release) await (await import('./updates/autoUpdate')).installAtQuit()
}

const save = (): void => {
  flushCostLog()
  flushSaves()
}
