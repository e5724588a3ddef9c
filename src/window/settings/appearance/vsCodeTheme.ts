/** Reads a colour theme made for VS Code as one of the app's own. */
import { hex6 } from '../../../shared/app/themeCss'
import type { Palette, PaletteToken, Theme } from '../../../shared/app/themes'
import { cutText } from '../../../shared/basics/cutText'
import { isRecord, isText } from '../../../shared/basics/shapes'
import { luminance, mix } from '../../ui/colors'

const NOT_A_THEME =
  "That file doesn't look like a VS Code color theme (it needs colors.editor.background and a foreground)."

/** Fails with a sentence for the person when the file is no such theme. The fallback is for one without a name. */
export const fromVsCodeTheme = (text: string, fallbackName: string): Theme => {
  const file = parseJsonc(text)
  if (!isRecord(file)) throw new Error(NOT_A_THEME)
  const colors = isRecord(file.colors) ? file.colors : {}
  const firstOf = (keys: readonly string[]): string | undefined =>
    keys.map(key => hex6(colors[key])).find(Boolean)
  const background = firstOf(['editor.background', 'sideBar.background'])
  const foreground = firstOf(['foreground', 'editor.foreground'])
  if (!background || !foreground) throw new Error(NOT_A_THEME)

  const onBackground = (share: number): string => mix(foreground, background, share)
  const palette: Palette = {
    bg: background,
    panel: mix(background, '#000000', 0.94),
    surface: background,
    text: foreground,
    muted: onBackground(0.65),
    faint: onBackground(0.4),
    border: onBackground(0.14),
    'user-bubble': onBackground(0.08),
    ...Object.fromEntries(
      Object.entries(SOURCES).flatMap(([token, keys]) => {
        const color = firstOf(keys)
        return color ? [[token, color]] : []
      }),
    ),
  }

  const label = cutText([file.name, fallbackName].find(hasWords) ?? 'Imported theme', LONGEST_LABEL)
  const name = label.toLowerCase().replaceAll(/[^a-z0-9]+/g, '-')
  const kind = isDark(file.type, background) ? 'dark' : 'light'
  return { id: `custom-${name}-${Date.now().toString(36)}`, label, kind, [kind]: palette, custom: true }
}

const LONGEST_LABEL = 40

const hasWords = (value: unknown): value is string => isText(value) && value.trim() !== ''

const isDark = (type: unknown, background: string): boolean =>
  type ? type !== 'light' && type !== 'hcLight' : luminance(background) < 0.5

/** Where each of our colours stands in such a theme; the first one that is there counts. */
const SOURCES: Readonly<Partial<Record<PaletteToken, readonly string[]>>> = {
  panel: ['sideBar.background', 'activityBar.background'],
  surface: ['input.background', 'dropdown.background', 'editorWidget.background'],
  muted: ['descriptionForeground'],
  faint: ['editorLineNumber.foreground'],
  border: ['panel.border', 'sideBar.border', 'editorGroup.border', 'widget.border'],
  'user-bubble': ['list.inactiveSelectionBackground', 'editor.lineHighlightBackground'],
  accent: ['button.background', 'focusBorder', 'textLink.foreground'],
  'accent-text': ['button.foreground'],
  danger: ['errorForeground', 'editorError.foreground', 'terminal.ansiRed'],
  ok: ['terminal.ansiGreen', 'gitDecoration.addedResourceForeground'],
  warn: ['editorWarning.foreground', 'terminal.ansiYellow'],
  info: ['editorInfo.foreground', 'terminal.ansiBlue'],
  modified: ['gitDecoration.modifiedResourceForeground'],
  merged: ['terminal.ansiMagenta'],
  'term-magenta': ['terminal.ansiMagenta'],
  'term-cyan': ['terminal.ansiCyan'],
}

/** Reads JSON that may have comments, and commas after the last member. */
export const parseJsonc = (text: string): unknown =>
  JSON.parse(text.replaceAll(STRING_OR_COMMENT, '$1').replaceAll(/,(?=\s*[}\]])/g, ''))

/** Strings are kept whole: a comment's marks may stand in them. */
const STRING_OR_COMMENT = /("[^"\\]*(?:\\.[^"\\]*)*")|\/\/.*|\/\*[^]*?\*\//g
