/** The view goes with the person: what they chose on one device holds on the others. */
import { viewOf } from '../../shared/app/view'
import type { TeamState } from '../../shared/server/teamServer'
import { send } from '../app/send'
import { getSettings, saveSettings } from '../app/settings'
import { setMyView } from './teamState'

/** Takes over the view on the person's profile, or puts this device's there when it has none. */
export const syncView = (state: TeamState): void => {
  if (!state.signedIn) return
  const settings = getSettings()
  const here = viewOf(settings)
  if (!state.view) {
    void setMyView(here).catch(() => undefined) // The next sign-in tries again.
  } else if (state.view !== here) {
    const adopted = { ...settings, view: { ...settings.view, mode: state.view } }
    saveSettings(adopted)
    send('settings:changed', adopted)
  }
}
