import type { RepoState } from '../../../shared/channels/branches'
import { api } from '../../app/state/api'
import { RepoDeed } from './RepoDeed'

type LeftEditsProps = { readonly projectId: string; readonly repo: RepoState | undefined }

/** Says, on return to a branch, that edits were left there, and puts them back. */
export const LeftEdits = ({ projectId, repo }: LeftEditsProps) => {
  const { leftEdits, current } = repo ?? {}
  if (!leftEdits) return null
  return (
    <RepoDeed
      icon="undo"
      words="You left edits here"
      tip={`They were stashed when the folder left ${current}. “git stash list” has them too.`}
      deed="Bring them back"
      doing="Bringing them back…"
      onDo={() => api.bringBackEdits(projectId, leftEdits)}
    />
  )
}
