import { api } from '../app/state/api'
import { liveValue } from '../app/state/liveValue'

/** The app's settings, kept current; nothing until they have arrived. */
export const useSettings = liveValue(
  () => api.getSettings(),
  changed => api.onSettings(changed),
)
