import type { ComponentProps } from 'react'
import { classes } from '../classes'
import './Checkbox.css'

type CheckboxProps = Omit<ComponentProps<'input'>, 'type' | 'checked' | 'onChange'> & {
  readonly checked: boolean
  readonly onChange: (checked: boolean) => void
}

/** A tick and its words. Without words it needs an `aria-label`. */
export const Checkbox = ({ children, className, onChange, ...rest }: CheckboxProps) => (
  <label className={classes('check', className)}>
    <input
      {...rest}
      type="checkbox"
      className="check-box"
      onChange={event => onChange(event.target.checked)}
    />
    {children}
  </label>
)
