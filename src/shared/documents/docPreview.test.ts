/*
 * Compares the line that docPreview draws from small Markdown bodies.
 */
import { expect, test } from 'vitest'
import { docPreview } from './docPreview'

// The 200 characters are cut to 159, whose last is a blank that goes before "…"; exactly 160 stay
// whole.
test.each([
  ['```\ncode\n```\n---\n## Goals', 'Goals'],
  ['- [x] Ship **now**\n- more', 'Ship now'],
  ['2) ~~old~~ snake_case', 'old snake_case'],
  ['| Flower | Price |\n| --- | ---: |\n| Rose | 2 € |', 'Flower · Price'],
  ['![Chart](a.png)', ''],
  ['![Chart](a.png)\n\n> see [the plan](plan.md)', 'see the plan'],
  [`${'a'.repeat(158)} ${'b'.repeat(41)}`, `${'a'.repeat(158)}…`],
  ['a'.repeat(160), 'a'.repeat(160)],
])('%j begins with %j', (body, line) => {
  expect(docPreview(body)).toBe(line)
})
