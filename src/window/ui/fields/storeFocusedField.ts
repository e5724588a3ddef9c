/**
 * Has the field with the focus store what was typed, as leaving it does, and leaves the focus there. Some fields
 * store only then, and a dialog can close without its fields being left.
 */
export const storeFocusedField = (): void => {
  const field = document.activeElement
  if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return
  field.blur()
  field.focus({ preventScroll: true })
}
