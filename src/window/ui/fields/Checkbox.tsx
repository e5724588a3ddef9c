/*
 * Wraps a native checkbox in its label, so that a click on the words ticks it too, and hands the
 * caller a boolean instead of the event.
 */
import type { ComponentProps } from 'react'
import { classes } from '../classes'
import './Checkbox.css'

type CheckboxProps = Omit<ComponentProps<'input'>, 'type' | 'checked' | 'onChange'> & {
  /**
   * Reaches the input through `rest`, so the tick changes only once the caller passes the new
   * value back.
   */
  readonly checked: boolean
  readonly onChange: (checked: boolean) => void
  readonly tip?: string
}

/** A tick and its words. Without words it needs an `aria-label`. */
export const Checkbox = ({ children, className, tip, onChange, ...rest }: CheckboxProps) => (
  <label className={classes('check', className)} data-tip={tip}>
    <input
      {...rest}
      type="checkbox"
      className="check-box"
      onChange={event => onChange(event.target.checked)}
    />
    {children}
  </label>
)
