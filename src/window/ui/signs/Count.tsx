import { classes } from '../classes'
import './Count.css'

type CountProps = {
  readonly children: number | string
  /** A number that wants attention: something new, or something that waits for the person. */
  readonly wants?: 'a look' | 'an answer'
}

export const Count = ({ children, wants }: CountProps) => (
  <span className={classes('count', wants && 'count-badge', wants === 'an answer' && 'count-answer')}>
    {children}
  </span>
)
