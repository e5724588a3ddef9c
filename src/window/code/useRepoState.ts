import { useEffect, useState } from 'react'
import type { RepoState } from '../../shared/channels/branches'
import { api } from '../app/api'
import { raise, useAppEvent } from '../app/appEvents'
import { useStable } from '../app/stable'
import { errorText } from '../ui/format'

/** The last state that could be read, and why the latest reading failed, if it did. */
type Reading = { readonly state?: RepoState | undefined; readonly error?: string | undefined }

export type LiveRepoState = Reading & {
  /** Reads once now. */
  readonly refresh: () => void
}

/** Has everything that shows a repository's state read it again. */
export const repoChanged = (): void => raise('app:repo-changed')

/** Other programs change a repository too. */
const READ_EVERY_MS = 10_000

/** Where a project's repository stands, kept current; nothing until that is known. */
export const useRepoState = (projectId: string | undefined): LiveRepoState => {
  const [reading, setReading] = useState<Reading & { readonly projectId?: string }>({})
  const latest = reading.projectId === projectId ? reading : {}
  const refresh = useStable((): void => {
    if (!projectId) return
    api.repoState(projectId).then(
      state => setReading({ projectId, state }),
      (error: unknown) =>
        setReading(before => ({
          projectId,
          state: before.projectId === projectId ? before.state : undefined,
          error: errorText(error),
        })),
    )
  })
  useAppEvent('app:repo-changed', refresh)
  useEffect(() => {
    refresh()
    const timer = setInterval(refresh, READ_EVERY_MS)
    return () => clearInterval(timer)
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- another project is read at once
  }, [projectId, refresh])
  return { ...latest, refresh }
}
