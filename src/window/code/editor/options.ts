import type { editor } from 'monaco-editor'
import { token } from '../../ui/colors'
import { themeName } from './theme'

/** What all editors have in common. Made anew for each, since a theme may bring other letters. */
export const commonOptions = (): editor.IEditorOptions & editor.IGlobalEditorOptions => ({
  fontFamily: token('--mono'),
  fontSize: Number.parseFloat(token('--text-sm')),
  lineHeight: 20,
  minimap: { enabled: false },
  theme: themeName(),
  fixedOverflowWidgets: true,
  automaticLayout: true,
  // Signs that other programs take for line ends stay what they are.
  unusualLineTerminators: 'off',
})

export const wrapOption = (wrap: boolean): 'on' | 'off' => (wrap ? 'on' : 'off')
