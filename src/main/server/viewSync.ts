/** The view goes with the person: what they chose on one device holds on the others. */
import { viewOf } from '../../shared/app/view'
import type { TeamState } from '../../shared/server/teamServer'
import { send } from '../app/send'
import { getSettings, saveSettings } from '../app/settings'
import { setMyView } from './teamState'

/** The person chose a view here that their profile hasn't got yet, so the one it has doesn't count. */
let isNews = false
let sharing = Promise.resolve()

/** Puts this device's view on the person's profile, if they are signed in. One at a time, so the latest stays there. */
export const shareView = (): void => {
  isNews = true
  sharing = sharing.then(putNews)
}

const putNews = async (): Promise<void> => {
  if (!isNews) return
  const view = viewOf(getSettings())
  try {
    await setMyView(view)
    isNews = viewOf(getSettings()) !== view
  } catch {
    // It is tried again once the server answers.
  }
}

/** Takes over the view on the person's profile, or puts this device's there when it has none. */
export const syncView = (state: TeamState): void => {
  if (state.isAway) return
  if (!state.signedIn) {
    isNews = false
    return
  }
  const settings = getSettings()
  if (!state.view || isNews) {
    shareView()
  } else if (state.view !== viewOf(settings)) {
    const adopted = { ...settings, view: { ...settings.view, mode: state.view } }
    saveSettings(adopted)
    send('settings:changed', adopted)
  }
}
