import { api } from '../app/api'
import { liveValue } from '../app/liveValue'

/** How agents reach Claude and whether they can, kept current; nothing until that is known. */
export const useConnection = liveValue(
  async () => (await api.getConnection()).status,
  changed => api.onConnection(changed),
)
