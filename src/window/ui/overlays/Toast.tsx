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

type ToastsProps = Pick<ComponentProps<'div'>, 'className' | 'children'> & {
  /** What lies under them moves down, since it may hold buttons. */
  readonly makeRoom?: boolean
}

/** The corner of the window for toasts, over everything. They can be answered while a dialog is open. */
export const Toasts = ({ className, makeRoom = false, children }: ToastsProps) => {
  const dialog = useTopModal()
  return createPortal(
    <div ref={makeRoom ? showInRoom : show} popover="manual" className={classes('toasts', className)}>
      {children}
    </div>,
    dialog ?? document.body,
  )
}

const show = (corner: HTMLElement | null): void => corner?.showPopover()

/** Where the page, or the dialog on top, may begin, for its own styles. */
const TOASTS_END = '--toasts-end'

const GAP = 6

const showInRoom = (corner: HTMLElement | null): (() => void) | undefined => {
  const around = corner?.parentElement
  if (!around) return undefined
  show(corner)
  const observer = new ResizeObserver(() => {
    around.style.setProperty(TOASTS_END, `${corner.getBoundingClientRect().bottom + GAP}px`)
  })
  observer.observe(corner)
  return () => {
    observer.disconnect()
    around.style.removeProperty(TOASTS_END)
  }
}
