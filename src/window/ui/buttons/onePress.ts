import type { MouseEvent } from 'react'

/**
 * For the `onClickCapture` of buttons that give way to others when pressed. The second half of a double click would
 * land on the one that took the place: on Stop after Start, or on the next card's Approve.
 */
export const onePress = (click: MouseEvent): void => {
  if (click.detail > 1) click.stopPropagation()
}
