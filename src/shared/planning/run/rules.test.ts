/*
 * Checks the rules of a run as pure functions: a plan and a board go in, and costs, checkpoints,
 * summaries, blockers, exclusions or prompt text come out. Small builders make plan entries,
 * phases and runs with plain defaults, so a case spells out just what it is about. Entries and
 * cards are tied together by id alone, and an id such as 'gone' that has no card on the board
 * stands for one that was removed. Many cases are table rows, whose last column is the expected
 * result.
 */
import { expect, test } from 'vitest'
import { card } from '../../../../test/kit/card'
import { task } from '../../../../test/kit/task'
import type { BoardCard, CardInput } from '../../board/board'
import type { AutopilotRun, PlanEntry } from '../autopilot'
import { blockers } from './blockers'
import { checkpointResults, dueCheckpoint } from './checkpoints'
import { planEstimate } from '../estimates'
import { parseDecision, recommendedOption } from './decisions'
import { alreadyCovered, findDuplicates, runPlanPrompt } from './plannerPrompts'
import { runCost } from './runRules'
import { recomputeExclusions, stillToRun } from './selection'
import { summarize } from './summary'

const entry = (cardId: string, fields: Partial<PlanEntry> = {}): PlanEntry => ({
  cardId,
  sprintId: '1',
  tag: 'auto',
  ...fields,
})
/**
 * Each phase has a budget of 5, which the test of the cap counts on.
 */
const phase = (id: string, selected = true) => ({
  id,
  goal: id,
  estimateUsd: 0,
  budgetUsd: 5,
  selected,
  cardIds: [],
})
const runOf = (plan: readonly PlanEntry[], fields: Partial<AutopilotRun> = {}): AutopilotRun => ({
  status: 'running',
  plan,
  ...fields,
})
/**
 * The question matters as well as the reason: one row on blockers below differs from another only
 * by its text.
 */
const parked = (reason: CardInput['reason'], question = 'Why?'): Partial<BoardCard> => ({
  column: 'doing',
  needsInput: { reason, question, since: 1 },
})
const DONE = { column: 'done' } as const

test('a run costs what its cards have cost since they joined it, and never less', () => {
  const plan = [entry('a', { startUsd: 1 }), entry('b', { startUsd: 9 }), entry('gone')]
  // Card a adds 3 - 1 = 2. Card b has cost less than at its start, 1 against 9, and adds 0 rather
  // than -8. The card that's gone adds 0 too.
  expect(runCost({ plan }, [card('a', { actual: { usd: 3 } }), card('b', { actual: { usd: 1 } })])).toBe(2)
})

// The columns after the name are the changes to the run, the ids of the done cards, and the cards
// the checkpoint should cover, or undefined when none is due.
test.each<[string, Partial<AutopilotRun>, readonly string[], readonly string[] | undefined]>([
  ['after a phase', {}, ['a'], ['a']],
  ['past a phase that was shown', { checked: ['a'] }, ['a', 'b'], ['b']],
  ['not after the last phase', { checked: ['a', 'b'] }, ['a', 'b', 'c'], undefined],
  ['not while an earlier phase goes on', {}, ['b'], undefined],
  ['not without phases', { sprints: [] }, ['a'], undefined],
  ['after any card', { checkpointMode: 'card' }, ['b'], ['b']],
  ['not after the last card', { checkpointMode: 'card' }, ['a', 'b', 'c'], undefined],
  ['never', { checkpointMode: 'none' }, ['a'], undefined],
])('a checkpoint is due: %s', (_, fields, done, shown) => {
  const ids = ['a', 'b', 'c']
  // Each card is the only one of a phase with the same id, so a card's id in the result also tells
  // which phase was picked. The row's fields come last, so that `sprints: []` can take the phases
  // away.
  const run = runOf(
    ids.map(id => entry(id, { sprintId: id })),
    { sprints: ids.map(id => phase(id)), ...fields },
  )
  const board = ids.map(id => card(id, done.includes(id) ? DONE : {}))
  // The callback stands in for the run's own test of whether a group still has something to run;
  // here that is any card not done.
  expect(
    dueCheckpoint(run, board, entries => entries.some(({ cardId }) => !done.includes(cardId)))?.cardIds,
  ).toEqual(shown)
})

// Heading marks and blank lines are dropped, and a blank report reads “Done.”. A line of 141
// characters is cut to 139 and the ellipsis, 140 in all.
test.each([
  ['\n## Made it\n\n- all', 'Made it'],
  [' \n', 'Done.'],
  ['x'.repeat(141), `${'x'.repeat(139)}…`],
])('a checkpoint shows the first line of a report', (result, outcome) => {
  const due = { kind: 'card', cardIds: ['a', 'gone'] } as const
  const shown = checkpointResults(runOf([entry('a'), entry('gone')]), due, [card('a')], () =>
    task('t', 'done', { result }),
  )
  // An array in `toMatchObject` must match in length, so this also proves that the removed card
  // gets no row.
  expect(shown).toMatchObject({ title: 'a', cards: [{ outcome }] })
})

test.each<[Partial<PlanEntry>, Partial<BoardCard>, string]>([
  [{ mergedInto: 'b' }, DONE, 'skipped: Merged into another card.'],
  [{}, { ...DONE, taskId: 'declined' }, 'skipped: You closed it.'],
  [{ skipped: 'No key' }, {}, 'waiting: No key'],
  [{ skipped: 'Needs b', skippedBy: 'b' }, {}, 'skipped: Needs b'],
  [{ tag: 'needs-you' }, {}, "waiting: Needs you: it can't run by itself"],
  [{}, { column: 'review' }, 'waiting: Ready for your review.'],
  [
    { heldBy: 'b', after: ['b'] },
    {},
    "skipped: Held: “b” changed approach, and its plan wasn't re-approved.",
  ],
  [{ after: ['b', 'gone'] }, {}, 'skipped: Waits on “b”.'],
  [{}, { column: 'backlog' }, "skipped: You put it off: it's in Backlog."],
  [{}, {}, 'skipped: No agent on the team to run it.'],
])('where a card ended up: %o %o', (planned, fields, place) => {
  const context = {
    capped: true,
    // No row has an agent, so the rows above the last one also show that their own reason is told
    // before the missing agent.
    hasAgent: () => false,
    closed: ({ taskId }: BoardCard) => taskId === 'declined',
    replanned: () => false,
  }
  const { waiting, skipped } = summarize(
    runOf([entry('a', planned)]),
    [card('a', fields), card('b')],
    context,
  )
  // Putting both lists into one proves that the card ends up in exactly one of them, and that b,
  // which isn't in the plan, is in neither.
  expect([
    ...waiting.map(({ question }) => `waiting: ${question}`),
    ...skipped.map(({ why }) => `skipped: ${why}`),
  ]).toEqual([place])
})

const LAND_ERROR = { reason: 'In the way.', detail: '', tries: 1, at: 1 }

// An undefined result means that nothing is asked of the person. The first row has no parked card
// to go by, only the text of its skip, and still has to come out as a conflict.
test.each<[Partial<PlanEntry>, Partial<BoardCard>, string | undefined]>([
  [{ skipped: 'Skipped: its branch still conflicts' }, {}, 'conflict: Try again, Skip it'],
  [{ skipped: 'Skipped by you.', skippedByChoice: true }, {}, undefined],
  [{}, parked('usage-limit'), undefined],
  [{}, parked('turns'), 'out-of-turns: Carry on, Skip it'],
  [{}, parked('checks'), 'failed: Try again, Skip it'],
  [{}, parked('budget'), 'budget: Raise budget, Skip it'],
  [{}, parked('budget', "Paused: today's budget is used."), undefined],
  [{}, parked('permission'), 'question: Answer, Skip it'],
  [{}, { column: 'review', landError: LAND_ERROR }, 'merge: Try again, Skip it'],
  [
    {},
    { column: 'review', landError: { ...LAND_ERROR, files: ['a'] } },
    'merge: Try again, Save my edits and merge, Skip it',
  ],
  [{}, { column: 'review' }, 'review: Approve'],
])('what holds a run up: %o %o', (planned, fields, shown) => {
  // The buttons are compared in order, with the primary one first.
  const [blocker] = blockers(runOf([entry('a', planned)]), [card('a', fields)])
  const labels = blocker && [blocker.primary, ...blocker.secondary].map(({ label }) => label).join(', ')
  expect(blocker && `${blocker.kind}: ${labels}`).toBe(shown)
})

test('the account comes first, and then what holds the most cards; one that is landing holds none', () => {
  const plan = [
    entry('a'),
    entry('b', { failed: 'No' }),
    entry('d', { after: ['c'] }),
    entry('c', { after: ['b'] }),
    entry('e'),
  ]
  // Cards a and e are both in Review, but e is passed as landing below and so must not show up as
  // a blocker.
  const board = plan.map(({ cardId }) => card(cardId, 'ae'.includes(cardId) ? { column: 'review' } : {}))
  // The account holds up all 5 entries. Card b holds c directly and d through c, and they're
  // listed in that order although the plan has d first. Nothing comes after a.
  expect(blockers(runOf(plan, { account: { reason: 'Out', at: 1 } }), board, new Set(['e']))).toMatchObject([
    { id: 'account', unblocks: 5 },
    { id: 'card:b', waiting: [{ cardId: 'c' }, { cardId: 'd' }] },
    { id: 'card:a', unblocks: 0 },
  ])
})

test('unticking excludes what comes after, unless it is done, and the cap follows until the person sets it', () => {
  // The order is backwards on purpose: a is excluded by its phase, b only in the first pass over
  // the plan and c in the second, so a single pass would miss c. The last entry follows a card
  // that is unticked but done, and must lose its old reason.
  const plan = [
    entry('c', { after: ['b'] }),
    entry('b', { after: ['a'] }),
    entry('a', { sprintId: '2' }),
    entry('done', { selected: false }),
    entry('free', { after: ['done'], excluded: 'Once.' }),
  ]
  const run = runOf(plan, { sprints: [phase('1'), phase('2', false)], budgetUsd: 10 })
  const facts = { done: new Set(['done']), titleOf: (id: string) => id }
  const { plan: entries, budgetUsd } = recomputeExclusions(run, facts)
  expect(entries.map(({ excluded }) => excluded)).toEqual([
    'After “b”, which is unchecked.',
    'After “a”, which is unchecked.',
    'Its sprint is unchecked.',
    'Unchecked.',
    undefined,
  ])
  // Phase 1 still has the free card and phase 2 has none left, so the cap is 5. A cap set by the
  // person stays at 10.
  expect([budgetUsd, recomputeExclusions({ ...run, capEdited: true }, facts).budgetUsd]).toEqual([5, 10])
})

test('a draft is as long and as dear as what can still run of it', () => {
  const plan = ['a', 'b', 'done', 'gone'].map(id => entry(id, { estimateUsd: 1 }))
  // The card to keep is gone, so the merge has to go with it, and b still counts in the estimate.
  const merges = [{ keepId: 'gone', dropId: 'b', reason: '', by: 'code' }] as const
  const sprints = [{ ...phase('1'), cardIds: ['a', 'b', 'done', 'gone'] }]
  const left = stillToRun(runOf(plan, { merges, sprints }), [card('a'), card('b'), card('done', DONE)])
  expect([left.sprints, planEstimate(left)]).toMatchObject([[{ cardIds: ['a', 'b'] }], { count: 2, usd: 2 }])
})

// A mark in the middle leaves one space behind. The word alone, without brackets or a colon or
// dash after it, is no mark.
test.each([
  [['Pea', 'Leek (Recommended) soup'], 'Leek soup'],
  [[' Recommended - Pea'], 'Pea'],
  [['Recommended by nobody'], undefined],
])('the recommended one of %o', (options, answer) => expect(recommendedOption(options)).toBe(answer))

// The first and last replies leave an empty slice, which fails to parse. The other two parse, but
// hold a blank answer and one that isn't text.
test.each(['', '{"answer": " "}', '{"answer": 1}', '} {'])('%j decides nothing', reply =>
  expect(parseDecision(reply)).toBeUndefined(),
)

test('the planner hears of cards that look alike or done, and only of the latest done ones', () => {
  const soup = (id: string, fields: Partial<BoardCard> = {}) =>
    card(id, { title: 'Cook the leek soup', ...fields })
  const cards = [soup('new', { description: `a\n\nb${'.'.repeat(700)}` })]
  // With the soup that is done this makes 31 done cards, one more than the prompt shows.
  const old = Array.from({ length: 30 }, (_, order) => card(`old${order}`, { ...DONE, order: order + 1 }))
  const board = [soup('done', DONE), ...old, ...cards]
  const duplicates = findDuplicates(cards, [soup('x'), soup('y')])
  // x and y look alike too, but both were planned before, so their pair is missing.
  expect(duplicates).toEqual([
    { a: 'x', b: 'new' },
    { a: 'y', b: 'new' },
  ])
  const prompt = runPlanPrompt(cards, board, [], 5, { covered: alreadyCovered(cards, board) })
  // The 600 characters of the brief are “a b” and 597 dots. The list starts at old0 because the
  // done soup was cut off.
  expect(prompt).toMatch(/Brief: a b\.{597}\n\nAlready done:\n- old0\n[^]*In progress:\n- \(nothing\)/)
  // The done soup is still reported here, as the search for covered cards goes through the whole
  // board.
  expect(prompt).toMatch(/\n- new “Cook the leek soup” looks like “Cook the leek soup” \(done\)$/)
})
