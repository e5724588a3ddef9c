/*
 * Checks when withoutTitle cuts a text's first heading and when the text stays as it was.
 */
import { expect, test } from 'vitest'
import { withoutTitle } from './withoutTitle'

// The last two headings stay because the pattern wants a single # followed by a space or tab.
test.each([
  ['\n# Launch plan\n\n\nIn May.', 'Launch plan for May', 'In May.'],
  ['# **Launch** plan!', 'Launch plan', ''],
  ['# План\nТекст', 'План на май', 'Текст'],
  ['# 发布计划\n五月', 'Launch plan', '# 发布计划\n五月'],
  ['# Bericht\nText', 'План', '# Bericht\nText'],
  ['# ***\nText', 'Launch plan', '# ***\nText'],
  ['## Launch plan\nText', 'Launch plan', '## Launch plan\nText'],
  ['#Launch plan\nText', 'Launch plan', '#Launch plan\nText'],
  ['Text', '', 'Text'],
])('%j under the title %j reads %j', (body, title, shown) => {
  expect(withoutTitle(body, title)).toBe(shown)
})
