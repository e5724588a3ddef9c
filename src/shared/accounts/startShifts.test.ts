/*
 * Checks how finished cards move an agent's next start on the model ladder, and how they add up in
 * the outcome table. Each row builds its cards from a string of marks and passes them to
 * decideShift with the shift in force before.
 */
import { expect, test } from 'vitest'
import type { StepId } from './ladder'
import { decideShift, type LadderOutcome, outcomeTable, type StartShift } from './startShifts'

/** Standard cards that started on a step: "." for one that stayed there, "^" for one that climbed. */
const cards = (start: StepId, how: string, more: Partial<LadderOutcome> = {}): LadderOutcome[] =>
  how.split('').map(mark => ({
    cardId: 'c',
    agentId: 'ada',
    difficulty: 'standard',
    start,
    final: start,
    escalations: mark === '^' ? 1 : 0,
    costUsd: 0.4,
    turns: 1,
    at: 10,
    ...more,
  }))

const TEN = '..........'
/**
 * At 5 it lies before the cards, which finish at 10, so they count. A shift made at 10 shuts them
 * out, as only later cards do.
 */
const shift = (offset: number, at = 5): StartShift => ({ offset, reason: '', at })
const TRIAL: StartShift = { ...shift(-1), trial: true }

// "Two climbs" has eleven cards: the oldest climb falls outside the latest ten, which leaves two,
// one too few to raise the start.
test.each<[what: string, outcomes: LadderOutcome[], before: StartShift | undefined, after: unknown]>([
  ['ten cheap ones', cards('sonnet-high', TEN), undefined, { offset: -1, trial: true }],
  ['only nine', cards('sonnet-high', TEN.slice(1)), undefined, undefined],
  ['ten dear ones', cards('sonnet-high', TEN, { costUsd: 0.51 }), undefined, undefined],
  ['two climbs', cards('sonnet-high', `^${TEN.slice(2)}^^`), undefined, undefined],
  [
    'three climbs',
    cards('sonnet-high', '^.^^'),
    undefined,
    { offset: 1, reason: expect.stringContaining('3 of last 4') },
  ],
  ['climbs from before the shift', cards('opus-medium', '^^^'), shift(1, 10), undefined],
  ['climbs on the top step', cards('opus-high', '^^^'), shift(2), undefined],
  ['climbs that lead back to the usual step', cards('sonnet-medium', '^^^'), shift(-1), 'drop'],
  [
    'a trial that passes',
    cards('sonnet-medium', '.'),
    TRIAL,
    { offset: -1, reason: expect.stringContaining('cheaper') },
  ],
  ['a trial that climbs', cards('sonnet-medium', '^'), TRIAL, 'drop'],
  ['a card that began before the trial', cards('sonnet-high', '^'), TRIAL, undefined],
])('%s', (_, outcomes, before, after) => {
  // Index 2 is sonnet-high, and a budget of 5 makes 0.50 the most that is cheap. The wrapping
  // object lets toMatchObject also take undefined and "drop".
  expect({ after: decideShift(outcomes, before, 2, 5, 20) }).toMatchObject({ after })
})

test('the table has a row for each agent and difficulty', () => {
  const outcomes = [
    ...cards('sonnet-high', '.^', { costUsd: 1 }),
    ...cards('haiku', '.', { agentId: 'ben' }),
    ...cards('opus-medium', '.', { checksFirstTime: false, costUsd: 4 }),
    ...cards('opus-medium', '.', { checksFirstTime: true, costUsd: 2 }),
  ]
  // Ada's cards pass, climb, fail their checks and pass: 2 of 4. Their costs of 1, 1, 4 and 2
  // average 2, and the model is that of the last card.
  expect(outcomeTable(outcomes)).toMatchObject([
    { agentId: 'ada', model: 'Opus medium', cards: 4, passRate: 0.5, avgCost: 2 },
    { agentId: 'ben', cards: 1, passRate: 1 },
  ])
})
