/**
 * What floats over the page (dialogs, menus, popovers, tooltips) lies in the browser's top layer: nothing
 * clips it, and what opens later lies above. In the document and in React it stays where it was opened.
 */
import type { SyntheticEvent } from 'react'

const stop = (event: SyntheticEvent): void => event.stopPropagation()

/**
 * A click in something that floats isn't a click on the row it was opened from, and its form isn't part of
 * the form around it. Keys go on, because Esc and the shortcuts are heard by the window.
 */
export const STAYS_INSIDE = {
  onClick: stop,
  onMouseDown: stop,
  onPointerDown: stop,
  onContextMenu: stop,
  onSubmit: stop,
}

/**
 * Chooses where the keyboard focus goes as something opens: to the control that carries `data-autofocus`,
 * else to the thing itself, so that no key press can set off a button by accident.
 */
export const startFocusIn = (floating: HTMLElement, first?: HTMLElement | null): void => {
  const start = first ?? floating.querySelector('[data-autofocus]') ?? floating
  start.toggleAttribute('autofocus', true)
}
