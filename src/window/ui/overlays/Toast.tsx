import type { ComponentProps } from 'react'
import { createPortal } from 'react-dom'
import { classes } from '../classes'
import type { IconName } from '../signs/Icon'
import { Icon } from '../signs/Icon'
import { useTopModal } from './modal'
import './Toast.css'

type ToastProps = ComponentProps<'div'> & {
  readonly icon?: IconName
  /** Something went wrong: screen readers say it at once. */
  readonly alert?: boolean
}

/** A line about something that just happened, with an answer or two. Whoever shows it also takes it away. */
export const Toast = ({ icon, alert = false, className, children, ...rest }: ToastProps) => (
  <div {...rest} className={classes('toast', className)} role={alert ? 'alert' : 'status'}>
    {icon && <Icon name={icon} size={16} />}
    {children}
  </div>
)

/** The corner of the window for toasts, over everything. They can be answered while a dialog is open. */
export const Toasts = ({ className, children }: Pick<ComponentProps<'div'>, 'className' | 'children'>) => {
  const dialog = useTopModal()
  return createPortal(
    <div ref={show} popover="manual" className={classes('toasts', className)}>
      {children}
    </div>,
    dialog ?? document.body,
  )
}

const show = (corner: HTMLElement | null): void => corner?.showPopover()
