import { api } from '../app/api'
import { liveValue } from '../app/liveValue'

/** The models and plan limits of the person's AI accounts, kept current; nothing until they have arrived. */
export const useAccount = liveValue(
  () => api.getAccount(),
  changed => api.onAccount(changed),
)
