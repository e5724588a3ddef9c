/** Registers every request channel, once, before the window opens. */
import { registerWindow } from '../window'
import { registerApp } from './app'
import { registerProjects } from './projects'
import { registerSettings } from './settings'

export const registerIpc = (): void => {
  registerApp()
  registerProjects()
  registerSettings()
  registerWindow()
}
