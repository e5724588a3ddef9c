import { Button } from '../../ui/Button'
import type { PendingSwitch } from './branchWords'
import { dirtyText } from './branchWords'
import './DirtyPrompt.css'

type DirtyPromptProps = {
  readonly pending: PendingSwitch
  /** The branch that the folder is on. */
  readonly current: string | undefined
  readonly busy: boolean
  readonly onCancel: () => void
  readonly onKeep: (keep: 'commit' | 'stash') => void
}

/** Asks what becomes of changed files before the folder goes to another branch. */
export const DirtyPrompt = ({ pending, current, busy, onCancel, onKeep }: DirtyPromptProps) => (
  <div className="dirty-prompt" role="alert">
    <p>{dirtyText(pending, current)}</p>
    <div>
      <Button kind="quiet" disabled={busy} onClick={onCancel}>
        Cancel
      </Button>
      <Button
        disabled={busy}
        tip="Only these files are stashed, to bring back later with git stash pop"
        onClick={() => onKeep('stash')}
      >
        Stash them
      </Button>
      <Button
        kind="primary"
        data-autofocus
        disabled={busy}
        tip={`Committed on ${current ?? 'a detached HEAD'} first`}
        onClick={() => onKeep('commit')}
      >
        Commit them
      </Button>
    </div>
  </div>
)
