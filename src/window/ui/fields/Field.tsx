import { useId } from 'react'
import type { ReactNode } from 'react'
import { classes } from '../classes'
import './Field.css'

export type FieldWords = {
  readonly label?: string
  /** What to know before filling it in. */
  readonly hint?: ReactNode
  /** What is wrong with its value, in a sentence that says how to mend it. */
  readonly problem?: string | false
}

/** What ties a control to the words around it. */
type Ties = {
  readonly id: string
  readonly 'aria-describedby': string | undefined
  readonly 'aria-invalid': true | undefined
}

type FieldProps = FieldWords & {
  readonly className?: string
  readonly children: (ties: Ties) => ReactNode
}

/** A control with its label above it and its hint or problem under it. */
export const Field = ({ label, hint, problem, className, children }: FieldProps) => {
  const id = useId()
  const note = problem || hint
  const control = children({
    id,
    'aria-describedby': note ? `${id}-note` : undefined,
    'aria-invalid': problem ? true : undefined,
  })
  return (
    <div className={classes('field', className)}>
      {label && (
        <label className="field-label" htmlFor={id}>
          {label}
        </label>
      )}
      {control}
      {note && (
        <p className={classes('field-note', problem && 'field-problem')} id={`${id}-note`}>
          {note}
        </p>
      )}
    </div>
  )
}
