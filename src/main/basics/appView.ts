/** The app-wide choices that engine code without settings of its own asks for: prompts, budgets, turns. */
import type { View } from '../../shared/app/view'

let view: View = 'simple'
let asksBeforeSteps = false

/** The view now in force. */
export const appView = (): View => view

/** Called whenever the app's settings were loaded or saved. */
export const setAppView = (current: View): void => {
  view = current
}

/** Whether, in the Focused view, the person is asked before agents run steps on this computer. */
export const askBeforeSteps = (): boolean => asksBeforeSteps

/** Only true turns it on, whatever else the settings file holds. */
export const setAskBeforeSteps = (value: unknown): void => {
  asksBeforeSteps = value === true
}
