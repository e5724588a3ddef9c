/*
 * Checks withoutMarks and openingLine against tables of Markdown and expected words, signs that
 * mark nothing included.
 */
import { expect, test } from 'vitest'
import { openingLine, withoutMarks } from './withoutMarks'

test.each([
  ['## A **bold** and *soft* _word_', 'A bold and soft word'],
  ['- [x] ~~old~~ `code` [plan](plan.md)', 'old code plan'],
  ['Wrote sales_report_2026.md', 'Wrote sales_report_2026.md'],
  ['12 * 30 * 4 = 1440', '12 * 30 * 4 = 1440'],
  ['Issue #12 on 2026-12-28, 5 > 3', 'Issue #12 on 2026-12-28, 5 > 3'],
  ['| Flower | Price |\n| --- | ---: |\n| Rose | 2 € |', 'Flower · Price\n\nRose · 2 €'],
  ['2 \\* 3 in snake_case and __init__.py', '2 * 3 in snake_case and init.py'],
])('%j reads %j', (markdown, words) => expect(withoutMarks(markdown)).toBe(words))

// The first text passes over a rule, a blank line and both code fences; the last has no line with
// words, so the answer is empty.
test.each([
  ['---\n\n```sh\n```\n**Done.** The `price_list.md` is up.\nMore.', 'Done. The price_list.md is up.'],
  ['# Report\n\n- One', 'Report'],
  [' \n***', ''],
])('%j opens with %j', (markdown, line) => expect(openingLine(markdown)).toBe(line))
