import type { CSSProperties } from 'react'
import { hex6 } from '../../../shared/app/themeCss'
import type { Palette } from '../../../shared/app/themes'
import { own } from '../../../shared/basics/shapes'
import './ThemeSwatch.css'

/** The window's own colours, which show where a theme names none. */
const BASE_LIGHT: Palette = {
  bg: '#f6f7f9',
  panel: '#eef0f3',
  surface: '#ffffff',
  text: '#16181d',
  muted: '#5f6672',
  faint: '#737b88',
  border: '#dfe2e8',
  'user-bubble': '#e8ebf0',
  accent: '#4f5bd5',
}
const BASE_DARK: Palette = {
  bg: '#17191e',
  panel: '#121418',
  surface: '#1f2228',
  text: '#e8eaee',
  muted: '#a0a7b3',
  faint: '#687080',
  border: '#2e333c',
  'user-bubble': '#2a2e36',
  accent: '#7c86f0',
}

type ThemeSwatchProps = {
  readonly palette: Palette | undefined
  readonly dark?: boolean
}

/** A tiny window in a theme's own colours. */
export const ThemeSwatch = ({ palette, dark = false }: ThemeSwatchProps) => {
  // Whatever else an imported theme holds stays out of the page's styles.
  const colors: CSSProperties = Object.fromEntries(
    Object.entries(dark ? BASE_DARK : BASE_LIGHT).map(([name, usual]) => [
      `--${name}`,
      hex6(own<unknown>(palette, name)) ?? usual,
    ]),
  )
  return (
    <span className="theme-swatch" style={colors} aria-hidden="true">
      <i />
      <b />
    </span>
  )
}
