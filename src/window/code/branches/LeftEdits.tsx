import { useState } from 'react'
import type { RepoState } from '../../../shared/channels/branches'
import { api } from '../../app/state/api'
import { Button } from '../../ui/buttons/Button'
import { errorText } from '../../ui/format'
import { Icon } from '../../ui/signs/Icon'
import { repoChanged } from '../useRepoState'

type LeftEditsProps = { readonly projectId: string; readonly repo: RepoState | undefined }

/** Says, on return to a branch, that edits were left there, and puts them back. */
export const LeftEdits = ({ projectId, repo }: LeftEditsProps) => {
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string>()
  const { leftEdits, current } = repo ?? {}
  if (!leftEdits) return null
  const bringBack = async (): Promise<void> => {
    setBusy(true)
    setError(undefined)
    await api.bringBackEdits(projectId, leftEdits).catch((failure: unknown) => setError(errorText(failure)))
    setBusy(false)
    repoChanged()
  }
  return (
    <>
      <div
        className="pane-row"
        data-tip={`They were stashed when the folder left ${current}. “git stash list” has them too.`}
      >
        <Icon name="undo" />
        <span className="clip">You left edits here</span>
        <Button kind="link" busy={busy} onClick={() => void bringBack()}>
          Bring them back
        </Button>
      </div>
      {error !== undefined && (
        <p className="repo-error" role="alert">
          {error}
        </p>
      )}
    </>
  )
}
