import type { ComponentProps, ReactNode } from 'react'
import { classes } from './classes'
import './Tab.css'

type TabProps = ComponentProps<'div'> & {
  readonly current: boolean
  /** What the tab is named by, and perhaps a mark before it. */
  readonly children: ReactNode
  /** A small button of its own, such as the one that closes the tab. */
  readonly action?: ReactNode
  readonly onOpen: () => void
}

/** One of the open things of a strip. Attributes of its own go to the whole tab. */
export const Tab = ({ current, children, action, onOpen, className, ...rest }: TabProps) => (
  <div {...rest} className={classes('tab', current && 'tab-current', className)}>
    <button type="button" className="tab-name" aria-current={current || undefined} onClick={onOpen}>
      {children}
    </button>
    {action}
  </div>
)
