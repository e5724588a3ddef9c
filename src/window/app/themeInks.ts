/** A theme's colours where they are words, or lie under words. Themes are made for editors, whose words are larger. */
import { hex6 } from '../../shared/app/themeCss'
import type { Palette, PaletteToken, Theme } from '../../shared/app/themes'
import { contrast, mix } from '../ui/colors'

/** The style text that goes with a theme's own. */
export const themeInks = ({ kind, light, dark }: Theme): string => {
  if (kind !== 'both') return rule(kind === 'light' ? light : dark)
  return `${rule(light)}\n@media (prefers-color-scheme: dark) {\n${rule(dark)}\n}`
}

const INKS = ['accent', 'danger', 'ok', 'warn', 'info', 'merged'] as const

/** What small words need. */
const READABLE = 4.5

/** How much of its colour lies under a coloured word, at the most. */
const TINT = 0.18

const rule = (palette: Palette = {}): string => {
  const color = (name: PaletteToken): string | undefined => {
    const own = hex6(palette[name])
    return own && solid(own, palette.bg ?? own)
  }
  const grounds = [color('bg'), color('panel'), color('surface')].filter(ground => ground !== undefined)
  const muted = color('muted')
  const inks = INKS.flatMap(name => {
    const own = color(name)
    if (!own || !grounds.length) return []
    const tinted = grounds.flatMap(ground => [ground, mix(own, ground, TINT)])
    return `--${name}-ink: ${readable(own, tinted)};`
  })
  const quiet = muted && grounds.length ? [`--muted: ${readable(muted, grounds)};`] : []
  return `:root:root { ${[...quiet, ...inks, ...fills(color('accent'), color('accent-text'))].join(' ')} }`
}

/** The main button's ground, which moves away from its words until they can be read. */
const fills = (accent: string | undefined, words: string | undefined): readonly string[] => {
  if (!accent || !words) return []
  const fill = readable(accent, [words])
  const away = farFrom(words)
  return [
    `--accent-fill: ${fill};`,
    `--accent-fill-hover: ${mix(fill, away, 0.9)};`,
    `--accent-fill-active: ${mix(fill, away, 0.82)};`,
  ]
}

/** As much of a colour, and else of black or white, as stands out from all of these. */
const readable = (color: string, from: readonly string[]): string => {
  const away = farFrom(from[0] ?? color)
  for (let share = 1; share > 0; share -= 0.05) {
    const mixed = mix(color, away, share)
    if (from.every(beside => contrast(mixed, beside) >= READABLE)) return mixed
  }
  return away
}

const farFrom = (color: string): string =>
  contrast(color, '#000000') > contrast(color, '#ffffff') ? '#000000' : '#ffffff'

/** How a colour that lets the ground through looks on it, as some imported themes have them. */
const solid = (color: string, ground: string): string => {
  const opacity = color.length === 9 ? Number.parseInt(color.slice(7), 16) / 255 : 1
  return mix(color, ground, opacity)
}
