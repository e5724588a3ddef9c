/** The channels of the app settings, and what the window shows, which decides on notifications. */
import { viewOf } from '../../shared/app/view'
import { isRecord } from '../../shared/basics/shapes'
import { setOnScreen } from '../app/attention/attention'
import { playSound } from '../app/attention/sounds'
import { noteShown } from '../app/projects/shownProject'
import { send } from '../app/send'
import { offices } from '../app/state'
import { getSettings, saveSettings } from '../app/settings'
import { shareView } from '../server/viewSync'
import { handle, listen } from './channels'

export const registerSettings = (): void => {
  handle('settings:get', getSettings)

  handle('settings:set', settings => {
    if (!isRecord(settings)) throw new Error("These settings can't be saved.")
    // Read before saving, since afterwards both sides of the comparison below would be the new
    // view.
    const before = viewOf(getSettings())
    saveSettings(settings)
    send('settings:changed', settings)
    // Other settings, such as a change that leaves the view at 'simple', cause no call to the
    // server.
    if (viewOf(settings) !== before) shareView()
  })

  listen('settings:test-sound', playSound)

  // An empty id is turned into undefined, which stands for nothing on screen. The office is told
  // just when a project is shown and its office is open.
  listen('view:on-screen', (projectId, agentId) => {
    setOnScreen(projectId || undefined, agentId || undefined)
    noteShown(projectId || undefined)
    if (projectId) offices.get(projectId)?.noteSeen()
  })
}
