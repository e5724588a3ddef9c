import type { ComponentProps, MouseEvent, ReactNode } from 'react'
import { useRef } from 'react'
import { createPortal } from 'react-dom'
import { Button } from '../buttons/Button'
import { classes } from '../classes'
import { useEscape } from './escape'
import { STAYS_INSIDE } from './floating'
import { useModal } from './modal'
import './Dialog.css'

type ModalProps = Omit<ComponentProps<'dialog'>, 'onClose' | 'open'> & {
  /** Its spoken name. */
  readonly label: string
  /** By Esc, or by a press on the backdrop. */
  readonly onClose: () => void
  /** In pixels; a narrow window makes it narrower. */
  readonly width?: number
}

/**
 * A dialog with a layout of its own, over a dimmed page. `className` is for the panel. The control with
 * `data-autofocus` gets the focus first.
 */
export const Modal = ({ label, onClose, width = 480, className, children, ...rest }: ModalProps) => {
  const ref = useRef<HTMLDialogElement>(null)
  useModal(ref)
  useEscape(onClose)
  const presses = {
    ...STAYS_INSIDE,
    onMouseDown: (press: MouseEvent): void => {
      press.stopPropagation()
      const closesList = press.currentTarget.querySelector('select:open') !== null
      if (press.target !== press.currentTarget || closesList) return
      press.preventDefault() // or the press would take the focus that closing gives back
      onClose()
    },
  }
  return createPortal(
    <dialog
      {...presses}
      {...rest}
      ref={ref}
      className="dialog-backdrop"
      aria-label={label}
      closedby="none"
      tabIndex={-1}
    >
      <div className={classes('dialog', className)} style={{ width }}>
        {children}
      </div>
    </dialog>,
    document.body,
  )
}

type DialogPanelProps = {
  readonly title: string
  /** What the dialog is for, in a sentence or two. */
  readonly text?: ReactNode
  readonly children?: ReactNode
  /** The buttons, the main one last. */
  readonly foot?: ReactNode
  readonly onClose: () => void
  /** Makes the dialog a form, sent by its submit button or by Enter in a field. */
  readonly onSubmit?: () => void
}

type DialogProps = DialogPanelProps & Pick<ModalProps, 'width' | 'className'>

/** A question or a form that holds the window until it is answered or closed. */
export const Dialog = ({ width, className, ...panel }: DialogProps) => (
  <Modal label={panel.title} onClose={panel.onClose} {...{ width, className }}>
    <DialogPanel {...panel} />
  </Modal>
)

/** The inside of a dialog: its head, its body, and its buttons at the foot. */
export const DialogPanel = ({ title, text, children, foot, onClose, onSubmit }: DialogPanelProps) => {
  const parts = (
    <>
      <header className="dialog-head">
        <div>
          <h2>{title}</h2>
          {text && <p>{text}</p>}
        </div>
        <Button icon="close" label="Close" tip="Close (Esc)" onClick={onClose} />
      </header>
      {children && <div className="dialog-body">{children}</div>}
      {foot && <footer className="dialog-foot">{foot}</footer>}
    </>
  )
  if (!onSubmit) return parts
  return (
    <form
      className="dialog-form"
      onSubmit={event => {
        event.preventDefault()
        onSubmit()
      }}
    >
      {parts}
    </form>
  )
}
