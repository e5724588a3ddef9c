import { Button } from '../../ui/buttons/Button'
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
  <div ref={takeFocus} className="dirty-prompt" role="alert" tabIndex={-1}>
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
        disabled={busy}
        tip={`Committed on ${current ?? 'a detached HEAD'} first`}
        onClick={() => onKeep('commit')}
      >
        Commit them
      </Button>
    </div>
  </div>
)

/** The list that had the focus is gone. No button takes it: the Enter that asked may still be held. */
const takeFocus = (prompt: HTMLElement | null): void => prompt?.focus({ preventScroll: true })
