/*
 * Checks how an edit to a finished card is sorted into a fix of the record or new work. The tests
 * follow an edit along its path: which texts changed, whether they add anything, how the change is
 * worded for the model, and how the model's answer is read and possibly overruled. The last test
 * takes a corrected done-when out of review notes. The functions are pure, so the tests share only
 * the card texts below and can run in any order.
 */
import { expect, test } from 'vitest'
import {
  addsRequirements,
  changedText,
  editJudgePrompt,
  judgeEdit,
  parseEditJudgment,
  parseStaleFlag,
  revisionDiff,
} from './cardEdits'

const before = { title: 'Menu', doneWhen: '- It opens\n- It closes\n- Keys work' }

test('only given texts that differ are changed', () => {
  // Both sides are trimmed and a missing old text counts as empty, so neither the padded title nor
  // the empty description is a change.
  expect(changedText(before, { title: ' Menu ', description: '', doneWhen: 'x' })).toEqual(['doneWhen'])
  expect(changedText({}, { title: 'a', description: 'b' })).toEqual(['title', 'description'])
})

test.each([
  ['reordered and renumbered', '1. keys  WORK\n2) It opens\n## It closes', false],
  ['shortened', '- It opens', false],
  ['one line more', `${before.doneWhen}\n- It opens the menu`, true],
  ['one new word', '- It opens\n- It closes\n- Keys work everywhere', true],
  ['a word that the review verified', '- It opens\n- It closes\n- Arrow keys work', false],
])('whether an edit asks for more: %s', (_, doneWhen, adds) => {
  // The row with one line more uses words already known from the title and the report, so only its
  // line count, four against three, makes it true. The row with one new word keeps three lines and
  // turns on "everywhere".
  expect(addsRequirements(before, { doneWhen }, 'Tested with the arrow keys')).toBe(adds)
})

test.each([
  ['one added', `${before.doneWhen}\nIt fades`, 'Added:\n- It fades'],
  ['one replaced', '* It opens\n* It closes\n* It fades', 'Added:\n* It fades\n\nRemoved:\n- Keys work'],
  ['rewritten', 'It fades', `Before:\n${before.doneWhen}\n\nNow:\nIt fades`],
  [
    'letter case only',
    '- IT OPENS\n- It closes\n- Keys work',
    `Before:\n${before.doneWhen}\n\nNow:\n- IT OPENS\n- It closes\n- Keys work`,
  ],
  ['emptied', ' ', `Before:\n${before.doneWhen}\n\nNow:\n(empty)`],
])('an edit as an agent reads it: %s', (_, doneWhen, diff) => {
  // Lists appear only when some lines survive on both sides. If no line survives, or no line
  // differs once letter case is ignored, both texts are shown whole, since the lists would say
  // nothing useful.
  expect(revisionDiff(before, { title: 'Menu', doneWhen })).toBe(`### Done when\n\n${diff}`)
})

test('the judge is shown the edit and what is known of the work', () => {
  const prompt = editJudgePrompt('Menu', {}, { title: 'Main menu' }, 'r'.repeat(6000), ' ')
  expect(prompt).toContain('## The edit\n\n### Title\n\nBefore:\n(empty)\n\nNow:\nMain menu')
  expect(prompt).toContain(`\n\n${'r'.repeat(5000)}\n\n## The latest review notes\n\n(no review notes)\n\n`)
  expect(editJudgePrompt('Menu', before, {}, '', '')).toContain('(no change to its text)')
})

test.each([
  ['Sure: {"verdict": "record"} Bye', 'record', 'Already true of the work.'],
  ['{"verdict": "work", "why": " New colour "}', 'work', 'New colour'],
  ['{"verdict": "maybe", "why": "Hm"}', 'work', "Couldn't tell"],
  ['{"verdict": "record"', 'work', "Couldn't tell"],
  ['} null {', 'work', "Couldn't tell"],
  ['', 'work', "Couldn't tell"],
])('the judge’s answer %j', (reply, verdict, why) => {
  // Only the part from the first "{" to the last "}" is parsed. With the braces reversed or one
  // missing, that slice is empty, parsing fails and the verdict falls back to work.
  expect(parseEditJudgment(reply)).toEqual({ verdict, why: expect.stringContaining(why) })
})

test('a record fix that adds something is new work after all', () => {
  const record = { verdict: 'record', why: 'Same thing' } as const
  // toBe demands the very same object: a judgment that stands is handed back, not copied.
  expect(judgeEdit(record, before, { title: 'The menu' })).toBe(record)
  expect(judgeEdit(record, before, { title: 'Menu bar' })).toEqual({
    verdict: 'work',
    why: "It adds to the card, so it's new work (Same thing)",
  })
  expect(judgeEdit(record, before, { title: 'Menu bar' }, 'The menu bar')).toBe(record)
})

test.each([
  [
    'Fine.\n stale done when: - It opens\n- It closes\n',
    { notes: 'Fine.', doneWhen: '- It opens\n- It closes' },
  ],
  ['Fine.\nSTALE DONE WHEN:\n', { notes: 'Fine.' }],
  ['Fine.\n', { notes: 'Fine.\n' }],
])('the corrected done-when in %j', (notes, expected) => {
  // The flag is found in any letter case and after leading blanks. With nothing behind it,
  // doneWhen is left out; without a flag, the notes keep even their final line break.
  expect(parseStaleFlag(notes)).toEqual(expected)
})
