/*
 * Pins how a reviewer's free-text reply becomes a pass or fail with notes, when finished work is
 * checked at all, and what the reviewer is shown. Each test calls pure functions with literal
 * input, so the tests share no state and their order is free.
 */
import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import { needsCheck, stillSettling } from './needsCheck'
import { reviewPrompt } from './reviewPrompt'
import { firstReasons, parseVerdict } from './verdict'

// The last verdict line decides, so a FAIL followed by a PASS is a pass that keeps the FAIL among
// its notes. A fail with no reasons above it takes the rest of its own line and what follows;
// "---" above counts as none, since nothing is left of it without its bullet marks. PASSABLE is no
// verdict, because a word must end after PASS.
test.for([
  ['Looks right.\n**Verdict: pass**\nThanks!', true, 'Looks right.'],
  ['VERDICT: FAIL\r\nOn second look:\r\n`VERDICT: PASS`', true, 'VERDICT: FAIL\nOn second look:'],
  ['- No price\nverdict:fail\nSorry.', false, '- No price'],
  ['VERDICT: FAIL\n\n- No price\n- No date', false, '- No price\n- No date'],
  ['---\n**VERDICT: FAIL** — the price is wrong', false, 'the price is wrong'],
  ['**VERDICT: FAIL**', false, ''],
  [
    'VERDICT: PASSABLE',
    false,
    'VERDICT: PASSABLE\n\n(The reviewer gave no verdict, so this counts as a fail.)',
  ],
] as const)('the verdict of %j', ([reply, pass, notes]) => {
  expect(parseVerdict(reply)).toEqual({ pass, notes })
})

test('the first reasons lose their bullets', () => {
  expect(firstReasons(' 1) One\n\n---\n* Two \n- Three\nFour')).toEqual(['One', 'Two', 'Three'])
})

// The rows overlap on purpose to fix the precedence: sensitive work is checked even at low stakes,
// and low stakes outweigh a doubt. A blank doubt counts as none, and the spot check takes 0.19 but
// not 0.2.
test.for([
  [{ sensitive: true, stakes: 'low' }, false, 0.9, 'high'],
  [{ stakes: 'low', unsure: 'the date' }, true, 0, undefined],
  [{ unsure: 'the date' }, true, 0, 'unsure'],
  [{ unsure: ' ' }, true, 0, 'settling'],
  [{}, false, 0.19, 'spot'],
  [{}, false, 0.2, undefined],
] as const)('whether %j is checked', ([job, settling, spot, why]) => {
  expect(needsCheck(job, settling, spot)).toBe(why)
})

test("a hire settles in by three approvals, or by the owner's word", () => {
  const records = [
    undefined,
    { clean: 3 },
    { clean: 9, mode: 'always' },
    { clean: 0, mode: 'trust' },
  ] as const
  expect(records.map(trust => stillSettling(trust))).toEqual([true, false, true, false])
})

test('a reviewer is shown the result that there is', () => {
  const menu = card('Menu')
  const docs = [
    { title: 'Whole', body: 'a'.repeat(12_000) },
    { title: 'Long', body: 'b'.repeat(12_001) },
  ]
  const ofDocs = reviewPrompt(menu, [], { docs, plain: true })
  // The first body has exactly 12,000 letters and runs straight into the next heading, so it is
  // whole; one letter more brings the cut.
  expect(ofDocs).toMatch(/a{12000}\n\n### Long\n\nb{12000}\n\n\(…cut here[^]*Check the documents/)
  expect(ofDocs).not.toMatch(/Files changed|STALE/)
  expect(reviewPrompt(menu, ['a.md'], { docs })).toMatch(/Documents it made[^]*- a\.md\n\nCheck the work/)
  expect(reviewPrompt(menu, [])).toContain('## Files changed\n\n(none recorded)\n\nNothing was recorded')
})
