import type { ReactNode } from 'react'
import { classes } from '../../ui/classes'
import { duration } from '../../ui/format'
import { Icon } from '../../ui/signs/Icon'
import type { TurnFold } from './turns'
import { workLabel } from './turns'

type FoldedWorkProps = {
  readonly fold: TurnFold
  /** How many files of the project it changed. */
  readonly files: number
  readonly open: boolean
  /** The turn has only just ended. */
  readonly animate: boolean
  readonly onToggle: () => void
  /** The lines of changed files, with their buttons. */
  readonly actions: ReactNode
  readonly body: ReactNode
  readonly summary: ReactNode
  readonly after: ReactNode
}

/** A finished turn: its work in one line that opens to every step, and below it the answer. */
export const FoldedWork = ({
  fold,
  files,
  open,
  animate,
  onToggle,
  actions,
  body,
  summary,
  after,
}: FoldedWorkProps) => (
  <>
    <div className="worked-fold" data-unfolds>
      <div className={classes('worked', animate && 'worked-new', fold.summary.length > 0 && 'worked-line')}>
        <button
          type="button"
          className="fold-label"
          aria-expanded={open}
          data-tip={open ? 'Hide the steps' : 'Show every step'}
          onClick={onToggle}
        >
          <Icon name="chevron-right" size={12} />
          {workLabel(fold, files, duration)}
        </button>
        <span className="worked-actions">{actions}</span>
      </div>
      {open && <div className="worked-steps">{body}</div>}
    </div>
    {fold.summary.length > 0 && (
      <div className={classes('worked-answer', animate && 'worked-new')}>{summary}</div>
    )}
    {after}
  </>
)
