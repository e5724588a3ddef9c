import { useRef, useState } from 'react'
import type { SharedDoc } from '../../shared/documents/notes'
import { api } from '../app/state/api'
import { useStable } from '../app/state/stable'
import { errorText } from '../ui/format'
import { useOnReturn } from './useOnReturn'

export type SharedDocs = {
  /** Newest first, as they were last loaded. */
  readonly docs: readonly SharedDoc[]
  /** Why they couldn't be loaded again. */
  readonly error?: string
}

/** What other projects on this computer share with this one. */
export const useSharedDocs = (projectId: string): SharedDocs => {
  const [shared, setShared] = useState<SharedDocs>({ docs: [] })
  const asked = useRef(0)
  const load = useStable(async (): Promise<void> => {
    const turn = ++asked.current
    try {
      const docs = await api.docsShared(projectId)
      if (turn === asked.current) setShared({ docs })
    } catch (error) {
      if (turn === asked.current) setShared(({ docs }) => ({ docs, error: errorText(error) }))
    }
  })
  useOnReturn(load)
  return shared
}
