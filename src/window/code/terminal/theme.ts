/** The terminals' colours, made from the window's. */
import type { ISearchOptions } from '@xterm/addon-search'
import type { ITheme } from '@xterm/xterm'
import { alpha, isDark, mix, token } from '../../ui/colors'

/**
 * Every value is worked out at the moment of the call, so the returned object doesn't follow a
 * later change of the window's colours; a new call is needed for that. The six hues have the same
 * value for their plain and bright forms, so bright output differs only for black and white.
 */
export const terminalTheme = (): ITheme => {
  // Four entries turn with this, such as black, which is --panel in the dark and --text otherwise.
  const dark = isDark()
  const [red, green, yellow] = [token('--danger'), token('--ok'), token('--warn')]
  const [blue, magenta, cyan] = [token('--info'), token('--term-magenta'), token('--term-cyan')]
  return {
    background: token('--bg'),
    foreground: token('--text'),
    cursor: token('--text'),
    cursorAccent: token('--bg'),
    selectionBackground: alpha(blue, 0.3),
    black: token(dark ? '--panel' : '--text'),
    red,
    brightRed: red,
    green,
    brightGreen: green,
    yellow,
    brightYellow: yellow,
    blue,
    brightBlue: blue,
    magenta,
    brightMagenta: magenta,
    cyan,
    brightCyan: cyan,
    white: token(dark ? '--muted' : '--border'),
    brightBlack: token('--faint'),
    brightWhite: token(dark ? '--text' : '--surface'),
  }
}

/** How what was found shows. */
export const matchColors = (): NonNullable<ISearchOptions['decorations']> => {
  // The match the search stands on takes the accent at 0.55, the others the warning colour at 0.3,
  // while the overview ruler gets both colours unmixed.
  const [bg, warn, accent] = [token('--bg'), token('--warn'), token('--accent')]
  return {
    matchBackground: mix(warn, bg, 0.3),
    matchOverviewRuler: warn,
    activeMatchBackground: mix(accent, bg, 0.55),
    activeMatchColorOverviewRuler: accent,
  }
}
