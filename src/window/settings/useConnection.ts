import { api } from '../app/state/api'
import { liveValue } from '../app/state/liveValue'

/** How agents reach Claude and whether they can, kept current; nothing until that is known. */
export const useConnection = liveValue(
  async () => (await api.getConnection()).status,
  changed => api.onConnection(changed),
)
