import { useState } from 'react'
import type { PermissionRequest } from '../../../shared/permissions/permissions'
import { exactStep, stepExplain } from '../../../shared/permissions/stepExplain'
import { visibleStep, visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import './StepWhy.css'

type StepWhyProps = {
  readonly request: PermissionRequest
  /** The agent that asks. */
  readonly name: string
  /** Stands before the question on its line. */
  readonly lead?: string | undefined
}

/** Explains a step to its owner, and shows it, for those who ask. */
export const StepWhy = (props: StepWhyProps) => <Explained key={props.request.id} {...props} />

const Explained = ({ request, name, lead }: StepWhyProps) => {
  const [open, setOpen] = useState(false)
  const [exactShown, setExactShown] = useState(false)
  return (
    <div className="step-why">
      <p className="muted">
        {lead && (
          <>
            {visibleText(lead)} <span aria-hidden>·</span>{' '}
          </>
        )}
        <Button
          kind="quiet-link"
          icon="chevron-right"
          className="step-why-fold"
          aria-expanded={open}
          onClick={() => setOpen(!open)}
        >
          What is {name} doing?
        </Button>
      </p>
      {request.changesWhatRuns && <pre className="printed">{visibleStep(exactStep(request))}</pre>}
      {open && (
        <Explanation {...{ request, name, exactShown }} onToggleExact={() => setExactShown(!exactShown)} />
      )}
    </div>
  )
}

type ExplanationProps = Omit<StepWhyProps, 'lead'> & {
  readonly exactShown: boolean
  readonly onToggleExact: () => void
}

const Explanation = ({ request, name, exactShown, onToggleExact }: ExplanationProps) => {
  const { what, why, ifNo, exact } = stepExplain(request, name)
  return (
    <div className="step-why-body">
      <dl>
        <dt>What</dt>
        <dd>{visibleText(what)}</dd>
        <dt>Why</dt>
        <dd>{visibleText(why)}</dd>
        <dt>If you say no</dt>
        <dd>{ifNo}</dd>
      </dl>
      {!request.changesWhatRuns && (
        <Button kind="quiet-link" aria-expanded={exactShown} onClick={onToggleExact}>
          {exactShown ? 'Hide' : 'Show'} the exact step
        </Button>
      )}
      {exactShown && <pre className="printed">{visibleStep(exact)}</pre>}
    </div>
  )
}
