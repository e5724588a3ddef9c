import { api } from '../app/api'
import { liveValue } from '../app/liveValue'

/** The app's settings, kept current; nothing until they have arrived. */
export const useSettings = liveValue(
  () => api.getSettings(),
  changed => api.onSettings(changed),
)
