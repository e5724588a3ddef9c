import type { RefObject } from 'react'
import { useEffect, useRef } from 'react'

/**
 * A `ref` for the control that takes the place of the one just pressed. It gets the focus that went away with the
 * other, so that the keyboard goes on from here; a focus that is somewhere stays there.
 */
export const takeLostFocus = (control: HTMLElement | null): void => {
  if (document.activeElement === document.body) control?.focus()
}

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
