/** The editors' colours, made from the window's. */
import type { editor } from 'monaco-editor'
import { PRODUCT_ID } from '../../../shared/app/brand'
import { alpha, isDark, mix, token } from '../../ui/colors'

/**
 * The name follows the window's mode at the moment of the call, so light and dark are two separate
 * themes, and a name kept from before a switch stands for the other one.
 */
export const themeName = (): string => `${PRODUCT_ID}-${isDark() ? 'dark' : 'light'}`

/**
 * Just the two functions that are used, so a plain object can stand in for Monaco's editor in a
 * test. They are taken out of their object and called bare, so they mustn't rely on `this`.
 */
type Themes = Pick<typeof editor, 'defineTheme' | 'setTheme'>

/** Makes the theme anew from the colours that hold now, and puts it on every editor. */
export const defineTheme = ({ defineTheme, setTheme }: Themes): void => {
  // The names are matched to the variables by their order alone. All are strings, so the type
  // checker won't notice two that are swapped.
  const [bg, text, muted, faint, border, surface] = tokens(
    'bg',
    'text',
    'muted',
    'faint',
    'border',
    'surface',
  )
  // Five names fill the first five places of `Six`, and no more than those are read.
  const [accent, ok, warn, info, danger] = tokens('accent', 'ok', 'warn', 'info', 'danger')
  // These three are blended with the text's colour, so they shift with it as well as with their
  // own token.
  const keyword = mix(accent, text, 0.85)
  const string = mix(ok, text, 0.8)
  const number = mix(warn, text, 0.85)

  // Monaco picks the rule with the longest matching name, so `string.key.json` wins over `string`,
  // and `keyword.md` over `keyword`. What isn't named here comes from the base theme, through
  // `inherit`.
  defineTheme(themeName(), {
    base: isDark() ? 'vs-dark' : 'vs',
    inherit: true,
    rules: [
      ...rules(text, '', 'variable'),
      { ...rule(faint, 'comment'), fontStyle: 'italic' },
      ...rules(string, 'string', 'attribute.value'),
      ...rules(info, 'string.key.json', 'attribute.name', 'type'),
      ...rules(number, 'number', 'regexp'),
      ...rules(keyword, 'keyword', 'tag'),
      rule(muted, 'delimiter'),
      { ...rule(text, 'keyword.md'), fontStyle: 'bold' },
    ],
    colors: {
      ...all(bg, 'editor.background', 'editorGutter.background', 'editorStickyScroll.background'),
      ...all(bg, 'input.background'),
      ...all(text, 'editor.foreground', 'editorCursor.foreground', 'editorLineNumber.activeForeground'),
      ...all(faint, 'editorLineNumber.foreground', 'editorIndentGuide.activeBackground1'),
      ...all(border, 'editorIndentGuide.background1', 'editorWhitespace.foreground'),
      ...all(border, 'editorWidget.border', 'editorSuggestWidget.border', 'editorHoverWidget.border'),
      ...all(border, 'input.border'),
      'editor.lineHighlightBackground': alpha(text, 0.04),
      'editor.lineHighlightBorder': alpha(text, 0),
      'editor.selectionBackground': alpha(info, 0.3),
      'editor.inactiveSelectionBackground': alpha(info, 0.18),
      ...all(alpha(text, 0.08), 'editor.wordHighlightBackground', 'editor.wordHighlightTextBackground'),
      'editor.wordHighlightStrongBackground': alpha(text, 0.12),
      ...all(surface, 'editorWidget.background', 'editorSuggestWidget.background'),
      ...all(surface, 'editorHoverWidget.background', 'menu.background', 'quickInput.background'),
      focusBorder: alpha(accent, 0.6),
      'scrollbarSlider.background': alpha(faint, 0.25),
      'scrollbarSlider.hoverBackground': alpha(faint, 0.4),
      'scrollbarSlider.activeBackground': alpha(faint, 0.5),
      ...all(muted, ...[1, 2, 3, 4, 5, 6].map(depth => `editorBracketHighlight.foreground${depth}`)),
      'editorError.foreground': danger,
      'editorWarning.foreground': warn,
      ...sideColors('inserted', ok),
      ...sideColors('removed', danger),
      ...all(border, 'peekView.border'),
      ...all(surface, 'peekViewTitle.background', 'peekViewResult.background'),
      ...all(bg, 'peekViewEditor.background', 'peekViewEditorGutter.background'),
      ...all(text, 'peekViewTitleLabel.foreground', 'peekViewResult.fileForeground'),
      ...all(text, 'peekViewResult.lineForeground', 'peekViewResult.selectionForeground'),
      ...all(muted, 'peekViewTitleDescription.foreground'),
      ...all(alpha(warn, 0.3), 'peekViewEditor.matchHighlightBackground'),
      ...all(alpha(warn, 0.3), 'peekViewResult.matchHighlightBackground'),
      'peekViewResult.selectionBackground': alpha(text, 0.08),
      'diffEditor.diagonalFill': alpha(border, 0.6),
      'diffEditor.unchangedRegionBackground': surface,
      'diffEditor.unchangedRegionForeground': muted,
    },
  })
  // Has to come after the definition: Monaco falls back to a built-in theme for a name that it
  // doesn't know.
  setTheme(themeName())
}

/**
 * A fixed length lets each name taken out of it count as a string, not as one that may be missing.
 */
type Six = [string, string, string, string, string, string]

/**
 * Reads "bg" from `--bg`, and so on. The cast isn't checked, so whoever calls it must not read
 * more places than it gave names.
 */
const tokens = (...names: readonly string[]): Six => names.map(name => token(`--${name}`)) as Six

/** It takes six digits only, and imported themes have shorter and longer colours. */
const rule = (color: string, name: string): editor.ITokenThemeRule => ({
  token: name,
  foreground: mix(color, color, 1).slice(1),
})

/**
 * One rule for each token name, all in the same colour. The empty name is Monaco's default, for
 * tokens that no other rule matches.
 */
const rules = (color: string, ...names: readonly string[]): editor.ITokenThemeRule[] =>
  names.map(name => rule(color, name))

/**
 * Gives several parts one colour, as an object to spread into `colors`. If a part is named twice
 * there, the later one wins.
 */
const all = (color: string, ...parts: readonly string[]): editor.IColors =>
  Object.fromEntries(parts.map(part => [part, color]))

/**
 * The fills are see-through and lie over each other: the changed words at 0.28 stand out from
 * their line at 0.12, and the code stays readable on both.
 */
const sideColors = (side: 'inserted' | 'removed', color: string): editor.IColors => ({
  [`diffEditor.${side}LineBackground`]: alpha(color, 0.12),
  [`diffEditor.${side}TextBackground`]: alpha(color, 0.28),
  [`diffEditorGutter.${side}LineBackground`]: alpha(color, 0.2),
  [`diffEditorOverview.${side}Foreground`]: alpha(color, 0.6),
})
