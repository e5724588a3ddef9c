import { expect, test } from 'vitest'
import { COLOR_THEMES, findTheme, PALETTE_TOKENS, themeMode } from './themes'
import type { Theme } from './themes'

const imported: Theme = { id: 'custom-1', label: 'Mine', kind: 'dark', dark: { bg: '#000' }, custom: true }

test('a theme is found among the built-in ones first, and a theme that is gone is the default', () => {
  expect(findTheme('custom-1', [imported])).toBe(imported)
  expect(findTheme('nord', [{ ...imported, id: 'nord' }]).label).toBe('Nord')
  expect(findTheme('custom-1').id).toBe('default')
  expect(findTheme(undefined).id).toBe('default')
})

test.each([
  ['solarized-light', 'dark', 'light'],
  ['graphite', 'system', 'system'],
  ['default', 'dark', 'dark'],
] as const)('%s with the choice "%s" is %s', (id, choice, mode) => {
  expect(themeMode(findTheme(id), choice)).toBe(mode)
})

test.each(COLOR_THEMES.map(theme => [theme.label, theme] as const))('%s is complete', (_label, theme) => {
  const { id, kind, light, dark, own, credit } = theme
  if (id === 'default') return
  expect(Boolean(own)).not.toBe(Boolean(credit))
  expect([Boolean(light), Boolean(dark)]).toEqual([kind !== 'dark', kind !== 'light'])
  for (const palette of [light, dark]) {
    if (!palette) continue
    const tokens = Object.keys(palette)
    expect(tokens).toEqual(PALETTE_TOKENS.filter(token => tokens.includes(token)))
    if (credit && id !== 'high-contrast') expect(tokens).toHaveLength(PALETTE_TOKENS.length)
    for (const colour of Object.values(palette)) expect(colour).toMatch(/^#[0-9a-f]{6}$/)
    // Words have to be readable on every ground.
    for (const ground of [palette.bg, palette.panel, palette.surface]) {
      expect(contrast(palette.text, ground)).toBeGreaterThan(7)
      expect(contrast(palette.muted, ground)).toBeGreaterThan(4.3)
    }
  }
})

/** How well one colour reads on another, from 1 to 21. */
const contrast = (one = '', other = ''): number => {
  const [dark = 0, light = 0] = [luminance(one), luminance(other)].toSorted((a, b) => a - b)
  return (light + 0.05) / (dark + 0.05)
}

const luminance = (colour: string): number => {
  const [red = 0, green = 0, blue = 0] = [1, 3, 5].map(at => {
    const share = parseInt(colour.slice(at, at + 2), 16) / 255
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4
  })
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}
