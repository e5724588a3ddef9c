import { api } from '../app/state/api'
import { liveValue } from '../app/state/liveValue'

/** The models and plan limits of the person's AI accounts, kept current; nothing until they have arrived. */
export const useAccount = liveValue(
  () => api.getAccount(),
  changed => api.onAccount(changed),
)
