import type { ComponentProps } from 'react'
import { classes } from '../classes'
import './Radio.css'

type RadioProps = Omit<ComponentProps<'input'>, 'type' | 'onChange'> & {
  /** Shared by the radios of one group, so that the arrow keys move among them. */
  readonly name: string
  readonly checked: boolean
  /** This one was picked. */
  readonly onChange: () => void
}

/** One of a few values, with its words. */
export const Radio = ({ children, className, onChange, ...rest }: RadioProps) => (
  <label className={classes('radio', className)}>
    <input {...rest} type="radio" className="radio-mark" onChange={onChange} />
    {children}
  </label>
)
