/*
 * Pins down the exact wording that proposals get: opening sentences taken from Markdown, summaries
 * for several kinds, a plan's figures, and the case in which a reason needn't be shown again. The
 * summaries are built by laying a few fields over one shared base proposal.
 */
import { expect, test } from 'vitest'
import type { Proposal } from '../../../shared/agents/proposals'
import type { PlanEntry } from '../../../shared/planning/autopilot'
import { planFigures } from './planFigures'
import { firstSentence, furtherReason, proposalTldr } from './tldr'

// The dot in "v1.2" doesn't end the sentence, since no space follows it. A text that is nothing
// but a code block comes out empty, and 200 letters become 159 and an ellipsis, 160 in all.
test.each([
  ['**Writes** the [blog](https://example.com/a.b). Also edits.', 'Writes the blog.'],
  ['## Goal\n- Ship v1.2 soon!\n- Rest', 'Goal Ship v1.2 soon!'],
  ['```\nonly. code\n```', ''],
  ['x'.repeat(200), `${'x'.repeat(159)}…`],
])('the first sentence of %j is %j', (text, sentence) => {
  expect(firstSentence(text)).toBe(sentence)
})

/**
 * Has no `why`, so the specialists below get the standard sentence about what the team lacks.
 */
const hire = (name: string, role = '') => ({ name, role, instructions: '' })
/**
 * The tag doubles as the card's id, which may repeat here because the summary just counts tags.
 */
const entry = (tag: PlanEntry['tag']): PlanEntry => ({ cardId: tag, tag, sprintId: '', after: [] })

/**
 * Has no `reasoning`, so the cases below that don't add one test the standard sentences.
 */
const PROPOSAL = {
  id: 'p',
  status: 'proposed',
  createdAt: 0,
  fromId: 'lead',
  agent: hire('Ada'),
  members: [],
} as const

// Five members exceed the four that are listed in full, hence three names and "2 more". In the
// first autopilot case two of three entries are `auto`, and the budget of 25 is named instead of
// the total of 4.
test.each<[Pick<Proposal, 'kind'> & Partial<Proposal>, string]>([
  [
    { kind: 'specialist', agent: hire('Ada', 'Copywriter') },
    'The team has no copywriter yet. Add Ada (Copywriter) to the team.',
  ],
  [
    { kind: 'specialist', agent: hire('Ada', 'QA tester') },
    'The team has no QA tester yet. Add Ada (QA tester) to the team.',
  ],
  [
    { kind: 'roster', members: ['A', 'B', 'C', 'D', 'E'].map(name => hire(name)) },
    'The project is missing some skills. Add 5 specialists: A, B, C and 2 more.',
  ],
  [
    { kind: 'setup', areas: ['Sales', 'Support'].map(name => ({ name, covers: '' })) },
    'Your business needs a clear setup. Set up Sales and Support. Your manager handles the rest for now.',
  ],
  [
    {
      kind: 'autopilot',
      autopilot: { entries: [entry('auto'), entry('auto'), entry('needs-you')], totalUsd: 4, budgetUsd: 25 },
    },
    '3 cards on the board are waiting to be worked on. Autopilot works through 2 of them in order, spending up to $25; 1 needs you first.',
  ],
  [
    { kind: 'autopilot', autopilot: { entries: [entry('auto')], totalUsd: 4.5 } },
    '1 card on the board is waiting to be worked on. Autopilot works through it in order, for about $4.50.',
  ],
])('%j is summed up as: %s', (fields, lines) => {
  const proposal = { ...PROPOSAL, ...fields } as const
  // Relies on `problem` standing before `solution` in the object, as the values are joined in that
  // order.
  expect(Object.values(proposalTldr(proposal, id => id)).join(' ')).toBe(lines)
})

test.each([
  [[{}], '1 card'],
  [
    [
      { estimateUsd: 1.5, estimateMinutes: 30 },
      { estimateUsd: 2, estimateMinutes: 39 },
    ],
    '2 cards, ~$3.50, ~1.2 h',
  ],
])('a plan of %j comes to %s', (estimates, figures) => {
  expect(planFigures({ goal: '', cards: estimates.map(estimate => ({ title: '', ...estimate })) })).toBe(
    figures,
  )
})

// The first reason has marks and a doubled space. Both sides of the comparison lose them, so it
// still counts as one sentence.
test('a reason of one sentence stands in the line about the problem alone', () => {
  const further = (reasoning: string) => furtherReason({ ...PROPOSAL, kind: 'roster', reasoning })
  expect(further('Nobody writes  **tests**.')).toBeUndefined()
  expect(further('Nobody writes tests. Bugs get out.')).toBe('Nobody writes tests. Bugs get out.')
})
