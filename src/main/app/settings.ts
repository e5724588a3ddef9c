/** The app's settings: read at start, then replaced whole by every save. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { inFirstRun, SOUNDS } from '../../shared/app/settings'
import type { FirstRunState, Settings } from '../../shared/app/settings'
import { findTheme, themeMode } from '../../shared/app/themes'
import type { Appearance } from '../../shared/app/themes'
import { DEFAULT_VIEW, isView, viewOf } from '../../shared/app/view'
import { isRecord, isText, withSound, withTexts } from '../../shared/basics/shapes'
import { userDataFolder } from '../../shell/folders'
import { setAppView, setAskBeforeSteps } from '../basics/appView'
import { readJson, reasonOf, writeJson } from '../files/store'
import { isShown } from './projects/shownProject'
import { app, offices } from './state'

export const DEFAULT_SETTINGS: Settings = {
  sound: 'Glass',
  finished: { chime: true, notify: true, switchTo: false, bringToFront: false },
  needsYou: { chime: true, notify: true, switchTo: false, bringToFront: false },
  chat: { toolDisplay: 'detailed', collapseTools: true },
  view: { theme: 'system', agentSubtitle: 'role' },
  keys: {},
  teamChat: 'mentions',
}

let settings = DEFAULT_SETTINGS

/** Whether the person has used the app before this start. */
let hadSettings = false

/** Reads the settings and applies them. The file stays as it is until the first save. */
export const loadSettings = (): Settings => {
  hadSettings = existsSync(settingsFile())
  settings = complete(readJson(settingsFile(), {}))
  apply()
  return settings
}

/** The settings in force. */
export const getSettings = (): Settings =>
  process.env.FIRST_RUN_ANSWERED === '1' && !settings.projectsAreAsked
    ? { ...settings, projectsAreAsked: true }
    : settings

/** Puts new settings in force, as they are. When they can't be written, it fails and the old ones stay. */
export const saveSettings = (next: Settings): void => {
  try {
    writeJson(settingsFile(), next)
  } catch (error) {
    const reason = `Your settings couldn't be saved (${reasonOf(error)}), so nothing changed.`
    throw new Error(reason, { cause: error })
  }
  const before = viewOf(settings)
  settings = next
  apply()
  if (viewOf(next) === before) return
  for (const office of offices.values()) {
    office.followView({ isShown: isShown(office.projectId) })
    office.emitSnapshot()
    office.resumeAfterBudget()
  }
}

/** Starts the guided first run for a person who is new to the app, unless they leave it out. */
export const beginFirstRunIfNew = (openProjects: number): void => {
  if (openProjects > 0) return endUnseenFirstRun()
  if (process.env.FIRST_RUN_ANSWERED === '1') {
    // Many hear of this way only once they have met the first run.
    if (inFirstRun(settings)) noteFirstRun({ ...settings.firstRun, done: true })
  } else if (!hadSettings) noteFirstRun({ step: 'welcome' })
}

/** Earlier versions began a first run that they had no screens for. Whoever has projects is past it. */
const endUnseenFirstRun = (): void => {
  const { firstRun } = settings
  if (firstRun?.step !== 'welcome' || firstRun.done || firstRun.projectId || firstRun.adding) return
  noteFirstRun({ ...firstRun, done: true })
}

/** The app starts all the same when this can't be written. */
const noteFirstRun = (firstRun: FirstRunState): void => {
  try {
    saveSettings({ ...settings, firstRun })
  } catch (error) {
    console.error(error)
    settings = { ...settings, firstRun }
  }
}

/** The appearance that the window takes: that of the colour theme, or else the person's choice. */
export const appearance = (): Appearance => {
  const { view, customThemes } = complete(settings)
  const mode = themeMode(findTheme(view.colorTheme, customThemes), view.theme)
  // The window wouldn't open with a value that the browser doesn't take.
  return APPEARANCES.includes(mode) ? mode : 'system'
}

const APPEARANCES: readonly Appearance[] = ['system', 'light', 'dark']

const settingsFile = (): string => join(userDataFolder(), 'settings.json')

const apply = (): void => {
  app.win?.setAppearance(appearance())
  setAppView(viewOf(settings))
  setAskBeforeSteps(settings.askBeforeSteps)
}

/**
 * Fills in what saved settings lack. Anything may be in the file; a choice that isn't one is harmless where it
 * is used, but the window can't show without sound records and lists.
 */
const complete = (saved: Partial<Settings>): Settings => ({
  ...saved,
  sound: SOUNDS.find(sound => sound === saved.sound) ?? DEFAULT_SETTINGS.sound,
  finished: { ...DEFAULT_SETTINGS.finished, ...saved.finished },
  needsYou: { ...DEFAULT_SETTINGS.needsYou, ...saved.needsYou },
  chat: { ...DEFAULT_SETTINGS.chat, ...saved.chat },
  view: {
    ...DEFAULT_SETTINGS.view,
    ...saved.view,
    mode: [saved.view?.mode, process.env.APP_VIEW_DEFAULT].find(isView) ?? DEFAULT_VIEW,
  },
  customThemes: Array.isArray(saved.customThemes) ? saved.customThemes.filter(isTheme) : undefined,
  keys: Object.fromEntries(Object.entries(saved.keys ?? {}).filter(([, combo]) => isText(combo))),
  teamChat: saved.teamChat ?? DEFAULT_SETTINGS.teamChat,
  firstRun: isFirstRun(saved.firstRun) ? saved.firstRun : undefined,
})

const hasSoundPalettes = withSound({ light: isRecord, dark: isRecord })
const isTheme = (theme: unknown): boolean => withTexts('id', 'label')(theme) && hasSoundPalettes(theme)

const isFirstRun = withSound({ name: isText, managerName: isText, about: isText, kind: isText })
