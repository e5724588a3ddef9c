import type { ReactNode } from 'react'
import { useState } from 'react'
import { classes } from '../../ui/classes'
import { duration } from '../../ui/format'
import { Icon } from '../../ui/signs/Icon'
import type { TurnFold } from './turns'
import { workLabel } from './turns'

type FoldedWorkProps = {
  /** The turn's name in the chat. */
  readonly name: string
  readonly fold: TurnFold
  /** How many files of the project it changed. */
  readonly files: number
  /** The turn has only just ended. */
  readonly animate: boolean
  /** The lines of changed files, with their buttons. */
  readonly actions: ReactNode
  readonly steps: () => ReactNode
}

/** The finished turns whose work the person has opened. It lasts until the window closes. */
const openedWork = new Set<string>()

/** The work of a finished turn in one line, which opens to every step. The answer stands below it. */
export const FoldedWork = ({ name, fold, files, animate, actions, steps }: FoldedWorkProps) => {
  const [open, setOpen] = useState(() => openedWork.has(name))
  const toggle = (): void => {
    if (open) openedWork.delete(name)
    else openedWork.add(name)
    setOpen(!open)
  }
  return (
    <div className={classes('worked-fold', animate && 'worked-new')} data-unfolds>
      <div className={classes('worked', fold.summary.length > 0 && 'worked-line')}>
        <button
          type="button"
          className="fold-label"
          aria-expanded={open}
          data-tip={open ? 'Hide the steps' : 'Show every step'}
          onClick={toggle}
        >
          <Icon name="chevron-right" size={12} />
          {workLabel(fold, files, duration)}
        </button>
        <span>{actions}</span>
      </div>
      {open && <div className="worked-steps">{steps()}</div>}
    </div>
  )
}
