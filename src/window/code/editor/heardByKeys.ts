import type { editor } from 'monaco-editor'

/**
 * The editor gives its text to a screen reader only when it is told that there is one, and the browser doesn't say. Who
 * comes by the Tab key may have one. For the pointer it stays as it is, since lines are wrapped more plainly then.
 */
export const hearWhoTabsIn = (
  host: HTMLElement,
  /** Of the whole component: a part of a diff doesn't hand it on. */
  setOptions: (heard: Pick<editor.IEditorOptions, 'accessibilitySupport'>) => void,
): void => {
  let typed = false
  host.addEventListener('keydown', ({ key }) => (typed = key === 'Tab'), true)
  host.addEventListener(
    'keyup',
    ({ key }) => {
      // Where Tab was pressed elsewhere, only its end is heard here.
      if (key === 'Tab' && !typed) setOptions({ accessibilitySupport: 'on' })
      typed = false
    },
    true,
  )
}
