/**
 * A `ref` for the control that takes the place of the one just pressed. It gets the focus that went away with the
 * other, so that the keyboard goes on from here; a focus that is somewhere stays there.
 */
export const takeLostFocus = (control: HTMLElement | null): void => {
  if (document.activeElement === document.body) control?.focus()
}
