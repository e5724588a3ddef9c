import type { RefObject } from 'react'
import { useEffect, useRef } from 'react'

/**
 * A `ref` for the control that takes the place of the one just pressed. It gets the focus that went away with the
 * other, so that the keyboard goes on from here; a focus that is somewhere stays there.
 */
export const takeLostFocus = (control: HTMLElement | null): void => {
  if (isFocusLost()) control?.focus()
}

/** Whether what had the focus is gone, and nothing has taken its place. */
export const isFocusLost = (): boolean =>
  document.activeElement === document.body || document.activeElement === keeper

/** The dialog or part that has the focus only because something in it had it before. */
let keeper: HTMLElement | undefined

/**
 * Gives a dialog the focus when the control in it that had it goes away, as answers do with their question. The keyboard
 * would be nowhere otherwise. Gives what ends this.
 */
export const keepLostFocus = (dialog: HTMLElement): (() => void) => {
  const changes = new MutationObserver(all => {
    if (document.activeElement !== document.body || !all.some(({ removedNodes }) => removedNodes.length))
      return
    dialog.focus({ preventScroll: true })
    if (document.activeElement === dialog) keeper = dialog
  })
  const forget = (): void => {
    keeper = undefined
  }
  changes.observe(dialog, { childList: true, subtree: true })
  dialog.addEventListener('blur', forget)
  return () => {
    changes.disconnect()
    dialog.removeEventListener('blur', forget)
  }
}

/** As the `ref` of a part with a name and `tabIndex={-1}`: the same for a card whose buttons go when one is pressed. */
export const keepFocusIn = (part: HTMLElement | null): (() => void) | undefined =>
  part ? keepLostFocus(part) : undefined

/** A `ref` for a box that is disabled while its request runs, and so loses the focus. Afterwards it gets it back. */
export const useFocusBack = <Box extends HTMLElement>(busy: boolean): RefObject<Box | null> => {
  const ref = useRef<Box>(null)
  const wasBusy = useRef(false)
  useEffect(() => {
    if (wasBusy.current && !busy) {
      // The button that sent it may be disabled now.
      if (document.activeElement?.matches('body, dialog, :disabled')) ref.current?.focus()
    }
    wasBusy.current = busy
  }, [busy])
  return ref
}
