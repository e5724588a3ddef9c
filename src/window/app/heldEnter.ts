/** Where Enter writes. The code editor and the shell take their text in elements of their own. */
const TEXT = 'textarea, [role="textbox"], [contenteditable="true"]'

/**
 * An Enter that is held down counts once. Its repeats would press what comes in a button's place, say yes to what the
 * button asks first, and send what stands half written in the box that gets the focus. Only in the text where it was
 * pressed it goes on breaking lines. Runs as long as the page.
 */
export const watchHeldEnter = (): void => {
  let pressedIn: EventTarget | null = null
  const judge = (press: KeyboardEvent): void => {
    const { key, target, repeat, ctrlKey, metaKey } = press
    if (key !== 'Enter') return
    if (!repeat) pressedIn = target
    const writes = target === pressedIn && target instanceof Element && target.matches(TEXT)
    if (!repeat || (writes && !ctrlKey && !metaKey)) return
    press.preventDefault()
    press.stopPropagation()
  }
  window.addEventListener('keydown', judge, true)
}
