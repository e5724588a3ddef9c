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

/** Where a project's repository stands, kept current; nothing until that is known. */
export const useRepoState = (projectId: string | undefined): LiveRepoState => {
  const { value, error, refresh } = useLive(api.repoState, projectId, { everyMs: READ_EVERY_MS })
  useAppEvent('app:repo-changed', () => void refresh())
  return { state: value, error, refresh }
}
