import { expect, test } from 'vitest'
import { COLOR_THEMES } from '../../shared/app/themes'
import { fromVsCodeTheme } from '../settings/appearance/vsCodeTheme'
import { contrast } from '../ui/colors'
import { themeInks } from './themeInks'

const PALETTES = COLOR_THEMES.flatMap(({ id, light, dark }) => [
  ...(light ? [[`${id} light`, light] as const] : []),
  ...(dark ? [[`${id} dark`, dark] as const] : []),
])

test.each(PALETTES)('the words of %s can be read on every ground', (_name, palette) => {
  const css = themeInks({ id: '', label: '', kind: 'light', light: palette })
  const inks = [...css.matchAll(/--[a-z]+-ink: (#\w+)/g)].map(([, ink = '']) => ink)
  expect(inks).not.toEqual([])
  for (const ground of [palette.bg, palette.panel, palette.surface]) {
    expect(contrast(palette.text ?? '', ground ?? '')).toBeGreaterThan(7)
    for (const words of [palette.muted, ...inks]) {
      expect(contrast(words ?? '', ground ?? '')).toBeGreaterThanOrEqual(4.5)
    }
  }
  const [, fill = ''] = /--accent-fill: (#\w+)/.exec(css) ?? []
  expect(contrast(palette['accent-text'] ?? '', fill)).toBeGreaterThanOrEqual(4.5)
})

test('an imported theme with pale words keeps its colours apart, and all of them can be read', () => {
  const colors = {
    'editor.background': '#002b36',
    'editor.foreground': '#839496',
    'button.background': '#268bd2',
    errorForeground: '#dc322f99',
  }
  const css = themeInks(fromVsCodeTheme(JSON.stringify({ type: 'dark', colors }), 'Pale'))
  const words = [...css.matchAll(/--(?:muted|[a-z]+-ink): (#\w+)/g)].map(([, color = '']) => color)
  expect(new Set(words).size).toBe(3)
  for (const color of words) expect(contrast(color, '#002b36')).toBeGreaterThanOrEqual(4.5)
})
