/*
 * Runs `defineTheme` without a browser or the real editor, by stubbing the globals and collecting
 * the rules it hands over.
 */
import type { editor } from 'monaco-editor'
import { expect, test, vi } from 'vitest'
import { defineTheme } from './theme'

test('colours of any length that a theme may have become ones that the component takes', () => {
  vi.stubGlobal('document', {})
  vi.stubGlobal('window', { matchMedia: () => ({ matches: false }) })
  const rules: editor.ITokenThemeRule[] = []
  for (const color of ['#1a2', '#11aa2280', '#11aa22']) {
    // Each token reads as the same colour, so even the blended rules must come out equal.
    vi.stubGlobal('getComputedStyle', () => ({ getPropertyValue: () => color }))
    defineTheme({ defineTheme: (_, theme) => void rules.push(...theme.rules), setTheme: () => undefined })
  }
  expect(new Set(rules.map(({ foreground }) => foreground))).toEqual(new Set(['11aa22']))
})
