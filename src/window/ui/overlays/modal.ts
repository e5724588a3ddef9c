/** The dialogs that hold the window: how they open and close, and which is on top. */
import type { RefObject } from 'react'
import { useLayoutEffect } from 'react'
import { windowValue } from '../../app/state/windowMap'
import { startFocusIn } from './floating'
import { keepLostFocus } from './lostFocus'

/** Oldest first. */
const open = windowValue<readonly HTMLDialogElement[]>([])

/** What had the focus before each dialog opened. */
const openers = new WeakMap<HTMLDialogElement, Element | null>()

/**
 * Holds the window with a dialog element while its component is on screen: nothing else can be pressed, the
 * focus stays inside, and in the end it goes back to where it was.
 */
export const useModal = (ref: RefObject<HTMLDialogElement | null>): void => {
  useLayoutEffect(() => (ref.current ? openModal(ref.current) : undefined), [ref])
}

/** The dialog that holds the window now. */
export const useTopModal = (): HTMLDialogElement | undefined => open.useValue().at(-1)

const openModal = (dialog: HTMLDialogElement): (() => void) => {
  openers.set(dialog, document.activeElement)
  startFocusIn(dialog)
  dialog.showModal()
  // The browser passes over the `autofocus` of the dialog itself and takes its first button.
  if (dialog.autofocus) dialog.focus({ preventScroll: true })
  dialog.addEventListener('keydown', keepFocusInside)
  const letFocusGo = keepLostFocus(dialog)
  open.set([...open.get(), dialog])
  return () => {
    letFocusGo()
    dialog.removeEventListener('keydown', keepFocusInside)
    dialog.close()
    open.set(open.get().filter(other => other !== dialog))
    giveFocusBack(dialog)
  }
}

/** When a dialog closes together with the one it was opened from, the focus goes back past both. */
const giveFocusBack = (dialog: HTMLDialogElement): void => {
  let opener = openers.get(dialog)
  for (let around = opener?.closest('dialog'); around && !around.open; around = opener?.closest('dialog')) {
    opener = openers.get(around)
  }
  if (!(opener instanceof HTMLElement)) return
  // The browser gives it back too, but without the caret: what is typed next would go nowhere.
  if (opener === document.activeElement) opener.blur()
  opener.focus({ preventScroll: true })
}

const STOPS = [
  'a[href]',
  'button:enabled',
  'input:enabled',
  'select:enabled',
  'textarea:enabled',
  '[tabindex]',
]
  .map(stop => `${stop}:not([tabindex="-1"])`)
  .join()

/** Tab goes round inside. By itself the browser would first leave the page for its own buttons. */
const keepFocusInside = (press: KeyboardEvent): void => {
  const dialog = press.currentTarget
  if (press.key !== 'Tab' || press.defaultPrevented || !(dialog instanceof HTMLElement)) return
  const stops = [...dialog.querySelectorAll<HTMLElement>(STOPS)].filter(stop => stop.checkVisibility())
  const [from, to] = press.shiftKey ? [stops[0], stops.at(-1)] : [stops.at(-1), stops[0]]
  if (press.target !== from && !(press.shiftKey && press.target === dialog)) return
  press.preventDefault()
  to?.focus()
}
