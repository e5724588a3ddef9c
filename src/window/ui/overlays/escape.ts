/** One rule for the Esc key: it closes the overlay that opened last, and only that. */
import { useEffect, useEffectEvent } from 'react'

/** What closes the open overlays, oldest first. */
export const escapeStack: (() => void)[] = []

/** Closes the calling overlay on Esc, wherever the keyboard focus is, unless a later one is still open. */
export const useEscape = (onClose: () => void, active = true): void => {
  const close = useEffectEvent(onClose)
  useEffect(() => (active ? closeOnEscape(() => close()) : undefined), [active])
}

/** Puts an overlay on top of the stack. Gives back what takes it out again, wherever it then stands. */
export const closeOnEscape = (close: () => void): (() => void) => {
  escapeStack.push(close)
  if (escapeStack.length === 1) window.addEventListener('keydown', onEscapeKey)
  return () => {
    const place = escapeStack.lastIndexOf(close)
    if (place < 0) return
    escapeStack.splice(place, 1)
    if (!escapeStack.length) window.removeEventListener('keydown', onEscapeKey)
  }
}

/**
 * Hears a key press last, so that whatever has the focus can claim it first by preventing its default.
 * While text is being composed, Esc belongs to the input method.
 */
const onEscapeKey = (press: KeyboardEvent): void => {
  if (press.key !== 'Escape' || press.defaultPrevented || press.isComposing) return
  press.preventDefault()
  escapeStack.at(-1)?.()
}
