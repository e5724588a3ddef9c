import type { ReactNode } from 'react'
import { useEffect, useEffectEvent, useInsertionEffect, useLayoutEffect, useRef } from 'react'
import { classes } from '../../ui/classes'
import { useEscape } from '../../ui/overlays/escape'
import { keepLostFocus } from '../../ui/overlays/lostFocus'
import './Sheet.css'

type SheetProps = {
  /** Its spoken name. */
  readonly label: string
  readonly className?: string
  /** By Esc, or by a press beside it, which the page gets too. */
  readonly onClose: () => void
  readonly children: ReactNode
}

/** A panel from the window's right edge, over a page that stays in use. */
export const Sheet = ({ label, className, onClose, children }: SheetProps) => {
  const ref = useRef<HTMLDialogElement>(null)
  useEscape(onClose)

  const press = useEffectEvent((event: MouseEvent): void => {
    const { target } = event
    // The backdrop of the dialog under the sheet: one press closes one thing.
    if (target instanceof HTMLDialogElement && target === ref.current?.parentElement) {
      event.preventDefault()
      event.stopPropagation()
    } else if (!(target instanceof Element) || target.closest('dialog, [role="menu"]')) return
    onClose()
  })
  useEffect(() => {
    const heard = (event: MouseEvent): void => press(event)
    window.addEventListener('mousedown', heard, true)
    return () => window.removeEventListener('mousedown', heard, true)
  }, [])

  // A box that is open in it takes the focus before the layout effects run.
  const focused = useRef<Element>(null)
  useInsertionEffect(() => {
    focused.current = document.activeElement
  }, [])
  useLayoutEffect(() => {
    const sheet = ref.current
    const opener = focused.current
    const first = sheet?.querySelector<HTMLElement>('[data-autofocus]') ?? sheet
    first?.focus({ preventScroll: true })
    const letFocusGo = sheet ? keepLostFocus(sheet) : undefined
    return () => {
      letFocusGo?.()
      if (sheet?.contains(document.activeElement) && opener instanceof HTMLElement)
        opener.focus({ preventScroll: true })
    }
  }, [])

  return (
    <dialog ref={ref} open aria-label={label} tabIndex={-1} className={classes('sheet', className)}>
      {children}
    </dialog>
  )
}
