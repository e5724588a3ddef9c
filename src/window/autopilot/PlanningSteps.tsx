/*
 * Lists the steps of a planning, each with a mark, its label and any detail or error, and adds a
 * Retry button when a callback is given. An ellipsis at the end of a label is cut off and put back
 * only on a running step, so a finished one doesn't look unfinished.
 */
import type { PlanningProgress, PlanningStep } from '../../shared/planning/autopilot'
import { visibleText } from '../markdown/visibleText'
import { Button } from '../ui/buttons/Button'
import { Icon } from '../ui/signs/Icon'
import { Spinner } from '../ui/signs/Spinner'
import './PlanningSteps.css'

type PlanningStepsProps = {
  readonly planning: PlanningProgress
  /**
   * Left out while there is nothing to try again; its presence alone draws the button.
   */
  readonly onRetry?: (() => void) | undefined
}

/**
 * Says the status in words, since the mark is hidden from assistive technology.
 */
const SPOKEN: Readonly<Record<PlanningStep['status'], string>> = {
  done: 'Done:',
  failed: 'Failed:',
  running: 'Under way:',
  pending: 'To come:',
}

/** How far a planning has come, or where it failed. */
export const PlanningSteps = ({ planning, onRetry }: PlanningStepsProps) => (
  // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- an output element may hold no list
  <div className="planning-steps card" role="status">
    <ol>
      {planning.steps.map(({ id, label, status, detail, error }) => (
        <li key={id} data-status={status}>
          <span className="planning-mark" aria-hidden="true">
            <Mark status={status} />
          </span>
          <span className="spoken">{SPOKEN[status]}</span>
          <span>{label.replace(/…$/, '') + (status === 'running' ? '…' : '')}</span>
          {detail && (
            <span className="muted clip" data-tip={detail}>
              {detail}
            </span>
          )}
          {error && <p className="planning-error">{visibleText(error)}</p>}
        </li>
      ))}
    </ol>
    {onRetry && (
      <Button kind="primary" size="small" onClick={onRetry}>
        Retry
      </Button>
    )}
  </div>
)

/**
 * 'failed' is the status left over at the end, and it gets the cross.
 */
const Mark = ({ status }: Pick<PlanningStep, 'status'>) => {
  if (status === 'pending') return '·'
  return status === 'running' ? <Spinner /> : <Icon name={status === 'done' ? 'check' : 'close'} />
}
