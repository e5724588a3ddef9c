/** What a Chromium of ours keeps of its own settings. It reads them as it starts, so they are changed before. */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../shared/basics/shapes'
import { sameValue } from '../shared/basics/sameValue'

type Preferences = Readonly<Record<string, unknown>>

/** Gives the settings themselves when there is nothing to change. */
export type Change = (saved: Preferences) => Preferences

export const changePreferences = (profile: string, changes: readonly Change[]): void => {
  const folder = join(profile, 'Default')
  const file = join(folder, 'Preferences')
  const saved = read(file)
  const changed = changes.reduce((all, change) => change(all), saved)
  if (changed === saved) return
  try {
    mkdirSync(folder, { recursive: true })
    writeFileSync(file, JSON.stringify(changed))
  } catch (error) {
    console.error("Couldn't change the browser's settings", error) // It starts without them, as on a full disk.
  }
}

/** Without this the browser offers to save the API key that the person types as a password of its own. */
export const neverOfferPasswords: Change = saved =>
  saved.credentials_enable_service === false
    ? saved
    : {
        ...saved,
        credentials_enable_service: false,
        profile: { ...part(saved, 'profile'), password_manager_enabled: false },
      }

/**
 * Has an app's window open where it was last. Chromium keeps the place by the host and path of the window's first
 * address, but there it takes a dot for the way into an inner entry, and when it looks for the place it doesn't.
 */
export const openAtLastPlace =
  (host: string): Change =>
  saved => {
    const browser = part(saved, 'browser')
    const places = part(browser, 'app_window_placement')
    const name = `${host}_/`
    const last = name.split('.').reduce(part, places)
    if (!Object.keys(last).length || sameValue(last, places[name])) return saved
    return { ...saved, browser: { ...browser, app_window_placement: { ...places, [name]: last } } }
  }

const part = (whole: Preferences, name: string): Preferences => {
  const found = whole[name]
  return isRecord(found) ? found : {}
}

const read = (file: string): Preferences => {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as Preferences
  } catch {
    return {} // A new profile, or one that the browser will mend itself.
  }
}
