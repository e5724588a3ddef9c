/** The style text by which a colour theme lies over the window's own palette. */
import { isText } from '../basics/shapes'
import type { Palette, Theme } from './themes'
import { PALETTE_TOKENS } from './themes'

/** Imported themes are outside input: whatever isn't a known colour name with a plain colour is left out. */
export const themeCss = (theme: Theme): string => {
  const { kind, light, dark } = theme
  if (kind !== 'both') return rule(kind === 'light' ? light : dark)
  return `${rule(light)}\n@media (prefers-color-scheme: dark) {\n${rule(dark)}\n}`
}

/** The root twice, so that it wins over every palette of the window's own. */
const rule = (palette: Palette = {}): string => {
  const colors = Object.entries(palette).filter(([name, color]) => TOKENS.has(name) && hex6(color))
  return `:root:root { ${colors.map(([name, color]) => `--${name}: ${color};`).join(' ')} }`
}

const TOKENS: ReadonlySet<string> = new Set(PALETTE_TOKENS)

/** The value itself when it is a colour as a theme may have it: "#" and 3 to 8 hexadecimal digits. */
export const hex6 = (value: unknown): string | undefined =>
  isText(value) && COLOR.test(value) ? value : undefined

const COLOR = /^#[\da-f]{3,8}$/i
