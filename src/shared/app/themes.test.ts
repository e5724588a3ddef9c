/*
 * Checks how a theme is looked up and which appearance it gives the window, then holds each
 * built-in theme to the rules for its palettes and its origin.
 */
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
  // The default theme has no palettes, no credit and no own flag, so the checks below would fail
  // on it.
  if (id === 'default') return
  expect(Boolean(own)).not.toBe(Boolean(credit))
  expect([Boolean(light), Boolean(dark)]).toEqual([kind !== 'dark', kind !== 'light'])
  for (const palette of [light, dark]) {
    if (!palette) continue
    const tokens = Object.keys(palette)
    // Fails on an unknown token as well as on one out of the order of PALETTE_TOKENS.
    expect(tokens).toEqual(PALETTE_TOKENS.filter(token => tokens.includes(token)))
    if (credit && id !== 'high-contrast') expect(tokens).toHaveLength(PALETTE_TOKENS.length)
    // Stricter than what a Palette may hold: "#000" passes for an imported theme but not here.
    for (const colour of Object.values(palette)) expect(colour).toMatch(/^#[0-9a-f]{6}$/)
  }
})
