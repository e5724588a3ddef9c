/*
 * Table tests that pin down how a manager's free-text replies are read, plus which questions are
 * kept for the owner. Each row feeds one raw reply through a parser and compares the whole result,
 * so the rows together define which markup, numbering and wording are tolerated. The cases share
 * no state and can run in any order.
 */
import { expect, test } from 'vitest'
import { type ManagerAnswer, parseLesson, parseManagerAnswers } from './managerReplies'
import { ownerOnly } from './ownerOnly'

test.each<[string, ManagerAnswer]>([
  ['1: Families.', { answer: 'Families.' }],
  ['Sure!\r\n**1.** Families.\r\n0: No\r\n2: No', { answer: 'Families.' }],
  ['1: First\n1) Second', { answer: 'Second' }],
  ['1: Asking around works.', { answer: 'Asking around works.' }],
  ['1: ASK “Weekly”', { suggest: 'Weekly' }],
  ['1 - ask: Weekly', { suggest: 'Weekly' }],
  ['1: ASK', {}],
  ['1: ASK.', {}],
  ['1: ASK —', {}],
  ['1: **ASK**', {}],
  ['1. **Warm**', { answer: 'Warm' }],
  ['**1: Warm**', { answer: 'Warm' }],
  ['1: **Warm**, as in *our* `July` post: 2 * 3 o_o', { answer: 'Warm, as in our July post: 2 * 3 o_o' }],
  ['1: **ASK** _Warm_', { suggest: 'Warm' }],
  ['1: `ASK`', {}],
  ['1: ASK, it is about money', {}],
  ['Families, I think.', {}],
])('the reply %j comes to %o', (reply, expected) => {
  // One question is asked, so the numbers 0 and 2 fall outside the answers and are dropped, and a
  // second line numbered 1 replaces the first.
  expect(parseManagerAnswers(reply, 1)).toEqual([expected])
})

test.each([
  [
    'LEVEL: Team\nLESSON: Be brief.\nREPLACES: [ab12cd34]',
    { level: 'team', text: 'Be brief.', replaces: 'ab12cd34' },
  ],
  ['- **LEVEL:** hire\n- **LESSON:** Be brief.', { level: 'hire', text: 'Be brief.' }],
  ['**LEVEL: hire**\n**LESSON: Be brief.**', { level: 'hire', text: 'Be brief.' }],
  ['LEVEL: none\nLESSON: Be brief.', undefined],
  ['LEVEL: hire\nLESSON:\nREPLACES: nothing', undefined],
])('the reply %j teaches %o', (reply, expected) => {
  // toEqual treats an undefined property as absent, so the rows without a REPLACES line pass
  // although the parser returns that key.
  expect(parseLesson(reply)).toEqual(expected)
})

test.each([
  ['€49 a month', true],
  ['Can we guarantee Friday?', true],
  ['Shall I e-mail this to the clients?', true],
  ['I will send a draft. Which clients matter most?', false],
  ['Can it go live?', true],
  ['Where are the credentials?', true],
  ['Which postcode? Is the spinach priceless?', false],
])('"%s" is for the owner alone: %s', (text, expected) => {
  expect(ownerOnly(text)).toBe(expected)
})
