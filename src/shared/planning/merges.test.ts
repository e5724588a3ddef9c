/*
 * These tests follow merging from likeness to result: which titles count as one piece of work,
 * which merges a plan can offer together, and what text and files the kept card ends up with. The
 * last part feeds model answers to `checkGroups` and looks at the groups that survive. Most
 * expectations concern what must not get lost, such as a requirement missing from the model's
 * draft.
 */
import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import { isLikelyDuplicate } from '../board/similarity'
import type { PlanMerge } from './autopilot'
import { checkGroups, consolidatePrompt } from './mergeGroups'
import { draftFromCards, keepRequirements, mergedFields, mergeSuggestions } from './merges'

test.each([
  ['Fix the search boxes', 'Search boxes: fix them', true],
  ['Build gallery page', 'Build menu page', false],
  ['Add prices', 'Add price', false],
  ['Sort menu prices by size', 'Round menu prices upward', true],
])('“%s” and “%s” on one file are one piece of work: %s', (a, b, expected) => {
  expect(isLikelyDuplicate({ title: a, files: ['a.ts'] }, { title: b, files: ['./a.ts'] })).toBe(expected)
})

// Each pair of letters is the card kept, then the card dropped. A kept card can take several
// others, but once kept it can't be dropped, and once dropped it can neither keep a card nor be
// dropped again. In the last row `aa` merges a card into itself and `x` isn't in the plan.
test.each([
  ['ab ca', 'ab'],
  ['ab ac', 'ab ac'],
  ['ab bc', 'ab'],
  ['ab cb', 'ab'],
  ['aa ax bc', 'bc'],
])('of the merges %s, a plan offers %s', (given, offered) => {
  const merges = given
    .split(' ')
    .map(([keepId = '', dropId = '']): PlanMerge => ({ keepId, dropId, reason: '', by: 'code' }))
  const kept = mergeSuggestions(merges, new Set('abc'))
  expect(kept.map(({ keepId, dropId }) => keepId + dropId).join(' ')).toBe(offered)
})

const full = card('Full', { problem: 'Slow.', solution: 'Cache.', doneWhen: '- Fast', files: ['a'] })
const thin = card('Thin', { description: 'Also on phones.', files: ['b', 'a'] })

test('the kept card takes what the dropped one adds, also from a single line', () => {
  expect(mergedFields(full, thin)).toMatchObject({
    problem: 'Slow.\n\nFrom “Thin”: Also on phones.',
    files: ['a', 'b'],
  })
  // "Slow" differs from "Slow." by its full stop alone, so it isn't added again.
  expect(mergedFields(full, card('x', { problem: 'Slow', solution: 'Index.' }))).toMatchObject({
    problem: 'Slow.',
    solution: 'Cache.\n\nFrom “x”: Index.',
  })
  // Neither card has a problem, so the addition goes into the description; `toEqual` also proves
  // that no brief section appears.
  expect(mergedFields(card('x', { description: 'One.' }), thin)).toEqual({
    description: 'One.\n\nFrom “Thin”: Also on phones.',
    files: ['b', 'a'],
  })
  expect(draftFromCards([card('x', { description: 'One.' }), thin, full]).problem).toMatch(
    /One\.[^]*phones[^]*Slow/,
  )
})

test('a dropped card that asks for all in its title gives that', () => {
  const [settings, invoices] = [card('Dark mode for the settings'), card('Dark mode for invoices')]
  const also = 'Also: Dark mode for invoices'
  expect(mergedFields(settings, invoices)).toEqual({ description: also })
  expect(mergedFields(full, invoices)).toMatchObject({ problem: `Slow.\n\n${also}` })
  // The same title in other capitals adds nothing, so there is no field to change.
  expect(mergedFields(settings, { ...invoices, title: 'dark mode for the Settings' })).toEqual({})
  expect(draftFromCards([settings, invoices, full]).problem).toBe(`Slow.\n\n${also}`)
})

// Capitals, list marks and end punctuation don't make a requirement new, but another word order
// does. A repeated item is added once, and the "1." of "1.5" isn't taken for a list number.
test.each([
  ['- Loads fast, always', '1. loads FAST', '- Loads fast, always'],
  ['- Fast loads', '• Loads fast', '- Fast loads\n- Loads fast'],
  ['- Loads fast', '- 搜索很快\n- 搜索很快', '- Loads fast\n- 搜索很快'],
  ['', '1.5 seconds at most', '- 1.5 seconds at most'],
])('%j keeps the requirement %j', (merged, doneWhen, expected) => {
  expect(keepRequirements(merged, [{ doneWhen }])).toBe(expected)
})

const BOARD = [
  card('a', { title: 'Search box width', solution: 'Widen it.', doneWhen: '- Wide', estimate: { usd: 1 } }),
  card('b', { title: 'Search hints', column: 'backlog', doneWhen: '- Hints show', estimate: { usd: 2 } }),
  card('c', { title: 'Footer links' }),
  card('d', { title: 'Search colours', column: 'done' }),
]
const group = (fields: object = {}) => ({ cardIds: ['a', 'b'], reason: 'The search box', ...fields })

test('a group gets back what its draft left out, and the model has seen what the draft replaces', () => {
  // The JSON sits in prose and a code fence, as a bare list without `groups`. The second group
  // names the same cards, which are taken by then, so one group comes back.
  const answer = `Here:\n\`\`\`json\n${JSON.stringify([group({ doneWhen: '- Wide', savingUsd: -1 }), group()])}\n\`\`\``
  expect(checkGroups(answer, BOARD)).toMatchObject([
    {
      id: 'g-a',
      by: 'model',
      savingUsd: 0.25,
      draft: { solution: 'Widen it.', doneWhen: '- Wide\n- Hints show' },
    },
  ])
  expect(consolidatePrompt(BOARD)).toContain('  solution: Widen it.\n  done when:\n    1. Wide')
})

// The done card and the repeated id each leave a group of one card, which is too few. The `null`
// beside each group checks that an entry that isn't a record does no harm.
test.each([
  ['is by place', { reason: 'Both are in the Backlog' }],
  ['has no reason', { reason: 3 }],
  ['names a done card', { cardIds: ['a', 'd'] }],
  ['names one card twice', { cardIds: ['a', 'a'] }],
  ['shares no words', { cardIds: ['a', 'c'] }],
])('a group is refused that %s', (_case, fields) => {
  expect(checkGroups(JSON.stringify({ groups: [group(fields), null] }), BOARD)).toEqual([])
})

test('likely duplicates are offered whatever the model says', () => {
  const twins = ['e', 'f'].map(id => card(id, { title: 'Footer links' }))
  // Three cards have this title; `c` pairs with `e`, the first match after it, and `f` stays
  // alone.
  expect(checkGroups('Sorry.', [...BOARD, ...twins])).toMatchObject([{ cardIds: ['c', 'e'], by: 'code' }])
})
