/*
 * Checks how VS Code theme files become the app's themes: derived colours, light or dark, names,
 * refusals and the lenient JSON reading. The two helpers build a file from as little as a
 * background and a foreground.
 */
import { expect, test } from 'vitest'
import { fromVsCodeTheme, parseJsonc } from './vsCodeTheme'

const themeOf = (file: object, name = 'File') => fromVsCodeTheme(JSON.stringify(file), name)
const colors = (background: string, more = {}) => ({
  colors: { 'editor.background': background, foreground: '#d4d4d4', ...more },
})

// The rest is mixed from these two: for the panel, 0x1e is 30, and 94% of it is 28.2, which rounds
// to 0x1c.
test('two colours are enough for a theme', () => {
  expect(themeOf(colors('#1e1e1e'))).toMatchObject({
    label: 'File',
    kind: 'dark',
    custom: true,
    dark: {
      bg: '#1e1e1e',
      panel: '#1c1c1c',
      surface: '#1e1e1e',
      text: '#d4d4d4',
      muted: '#949494',
      faint: '#676767',
      border: '#373737',
      'user-bubble': '#2d2d2d',
    },
  })
  // `toMatchObject` passes over extra keys, so the count shows that no other colour was made up.
  expect(Object.keys(themeOf(colors('#1e1e1e')).dark ?? {})).toHaveLength(8)
  expect(themeOf(colors('#fff')).light?.panel).toBe('#f0f0f0')
})

test.each([
  [{}, '#808080', 'light'],
  [{}, '#7f7f7f', 'dark'],
  [{ type: 'hcLight' }, '#000', 'light'],
  [{ type: 'dark' }, '#fff', 'dark'],
])('%j over %s is a %s theme', (file, background, kind) => {
  expect(themeOf({ ...file, ...colors(background) }).kind).toBe(kind)
})

test('colours keep their text, and what is none counts as missing', () => {
  // Neither `rgb(…)` nor a colour word is taken, so the panel comes from the second source and
  // `accent` is left out.
  const more = { 'sideBar.background': 'rgb(1,2,3)', 'activityBar.background': '#ABCD', focusBorder: 'red' }
  const { dark } = themeOf(colors('#1e1e1e', more))
  expect(dark).toMatchObject({ panel: '#ABCD' })
  expect(dark).not.toHaveProperty('accent')
})

test.each([
  [{ name: 'n'.repeat(50) }, 'n'.repeat(40)],
  [{ name: '  ' }, 'File'],
  [{ name: 7 }, 'File'],
])('a theme of %j is called %s', (file, label) => {
  expect(themeOf({ ...file, ...colors('#000') }).label).toBe(label)
})

test.each(['{}', '[]', 'null', '"#fff"', '{"colors":{"foreground":"#fff"}}', '{"colors":[]}'])(
  '%s is no theme',
  text => {
    // A string given to `toThrow` need only be part of the message.
    expect(() => fromVsCodeTheme(text, 'File')).toThrow("That file doesn't look like a VS Code color theme")
  },
)

test('comments and last commas are passed over, but not in strings', () => {
  // The doubled backslash puts an escaped quote into the text, so the comment marks after it are
  // still inside the string.
  const text = `{ // one
    "a": "http://x \\" /* y */", /* two
    */ "b": [1, 2,], // three
  }`
  expect(parseJsonc(text)).toEqual({ a: 'http://x " /* y */', b: [1, 2] })
  expect(() => parseJsonc('{ nothing')).toThrow(SyntaxError)
})
