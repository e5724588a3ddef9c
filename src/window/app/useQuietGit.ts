import { useEffect } from 'react'
import type { Project } from '../../shared/app/projects'
import type { View } from '../../shared/app/view'
import { api } from './state/api'
import { repoChanged } from '../code/useRepoState'

/** The projects that were asked for already. */
const quietGitTried = new Set<string>()

/** In the Focused view a project gets version control by itself, so that agents' work can be undone. */
export const useQuietGit = (project: Project | undefined, view: View): void => {
  const id = project?.id
  const wants = view === 'simple' && !project?.runner
  useEffect(() => {
    if (!id || !wants || quietGitTried.has(id)) return
    quietGitTried.add(id)
    api.turnOnGitQuietly(id).then(
      turnedOn => turnedOn && repoChanged(),
      () => undefined, // The folder stays as it was, and nobody waits for this.
    )
  }, [id, wants])
}
