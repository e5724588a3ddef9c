import { useEffect } from 'react'
import type { RepoState } from '../../shared/channels/branches'
import { api } from '../app/state/api'
import { raise, useAppEvent } from '../app/appEvents'
import { useLive } from '../app/state/useLive'

type LiveRepoState = {
  readonly state?: RepoState | undefined
  /** Why the latest reading failed, if it did. */
  readonly error?: string | undefined
  /** Reads once now. */
  readonly refresh: () => Promise<void>
}

/** Has everything that shows a repository's state read it again. */
export const repoChanged = (): void => raise('app:repo-changed')

/** Other programs change a repository too. */
const READ_EVERY_MS = 10_000

/** By project: what the latest reading that differed said. */
const latest = new Map<string, string>()

/** Where a project's repository stands, kept current; nothing until that is known. */
export const useRepoState = (projectId: string | undefined): LiveRepoState => {
  const { value, error, refresh } = useLive(api.repoState, projectId, { everyMs: READ_EVERY_MS })
  useAppEvent('app:repo-changed', () => void refresh())
  // Whoever reads a change first has the others follow, so that no two places on screen disagree.
  useEffect(() => {
    if (!projectId || !value) return
    const [before, now] = [latest.get(projectId), JSON.stringify(value)]
    if (before === now) return
    latest.set(projectId, now)
    if (before) repoChanged()
  }, [projectId, value])
  return { state: value, error, refresh }
}
