/*
 * Checks how a report is shortened to one plain line and to one paragraph.
 */
import { expect, test } from 'vitest'
import { outcomeLine, reportSummary } from './reports'

// The dot in `3.5` ends no sentence, since a space or the end of the text must follow.
test.each([
  [undefined, ''],
  ['# Report\n\nIt works on 3.5\nnow. More follows.', 'It works on 3.5 now.'],
  ['- [x] Made **the** [menu](a.md) ![shot](a.png)\n- And the rest', 'Made the menu'],
  ['```\nnot this.\n```\n---\n> Fixed `my_name`!', 'Fixed my_name!'],
  ['a'.repeat(200), `${'a'.repeat(139)}…`],
])('the outcome of %j', (report, line) => expect(outcomeLine(report)).toBe(line))

// Headings and rules don't count as `more`, but list items under a heading and fenced blocks do.
// Without any prose, the first block is the summary.
test.each([
  [' ', '', false],
  ['# Only a heading', '# Only a heading', false],
  ['# Done\n\nAll of **it**.\n\n---', 'All of **it**.', false],
  ['# Done\n\nFirst.\n\nSecond.', 'First.', true],
  ['## Changes\n- One\n- Two\n\nThat is all.', 'That is all.', true],
  ['```\nlog\n```\n\nIt passed.', 'It passed.', true],
])('the summary of %j', (report, summary, more) => expect(reportSummary(report)).toEqual({ summary, more }))
