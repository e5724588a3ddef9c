import type { editor } from 'monaco-editor'

/**
 * The editor gives its text to a screen reader only when it is told that there is one, and the browser doesn't say. Who
 * comes by the Tab key may have one. For the pointer it stays as it is, since lines are wrapped more plainly then.
 */
export const hearWhoTabsIn = (host: HTMLElement, ...areas: readonly editor.IStandaloneCodeEditor[]): void => {
  let typed = false
  host.addEventListener('keydown', ({ key }) => (typed = key === 'Tab'), true)
  host.addEventListener(
    'keyup',
    ({ key }) => {
      // Where Tab was pressed elsewhere, only its end is heard here.
      if (key === 'Tab' && !typed)
        for (const area of areas) area.updateOptions({ accessibilitySupport: 'on' })
      typed = false
    },
    true,
  )
}
