import type { View } from '../../shared/app/view'
import { viewOf } from '../../shared/app/view'
import { api } from '../app/state/api'

/** Changes between the Focused and the Advanced view, at once and for the whole app. */
export const setView = async (view: View): Promise<void> => {
  const settings = await api.getSettings()
  if (viewOf(settings) === view) return
  await api.setSettings({ ...settings, view: { ...settings.view, mode: view } })
}
