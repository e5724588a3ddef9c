/*
 * Checks which steps follow a turn and whether its failure needs a note, by giving both functions
 * the same end in each row. The rows cover turns with and without a task.
 */
import { expect, test } from 'vitest'
import { type FollowUp, followUps, needsNote, type TurnEnd } from './followUps'

/**
 * Nothing holds this task back; rows spread it and change one field.
 */
const task = { paused: false, parked: false, limited: false }
const park = { reason: 'turns', question: 'Carry on?' } as const

// A limited task with `ok: true` skips the branch for used-up plans and still finishes, yet
// `limited` alone makes its note false.
test.each<[string, TurnEnd, readonly FollowUp[], boolean]>([
  ['a reply in a chat', { ok: true }, [], true],
  ['a failed reply in a chat', { ok: false }, [], true],
  ['a chat that the plan refused', { ok: false, refused: 'codex' }, ['retry elsewhere'], false],
  ['a chat whose plan ran out', { ok: false, waits: true }, ['wait for a plan'], false],
  ["work whose service didn't answer", { ok: false, unreached: true, task }, ['try later'], false],
  ["a review whose service didn't answer", { ok: false, unreached: true }, ['try later'], false],
  ['work that is done', { ok: true, task }, ['wait for files', 'finish'], true],
  ['work that failed or was stopped', { ok: false, task }, ['finish'], true],
  ['work that the plan refused', { ok: false, refused: 'codex', task }, ['retry elsewhere', 'finish'], false],
  ['paused work', { ok: false, refused: 'codex', task: { ...task, paused: true } }, [], false],
  ['work that already waits', { ok: false, task: { ...task, parked: true } }, [], false],
  ['work out of turns', { ok: false, task: { ...task, park } }, ['park'], false],
  [
    'work whose plan ran out',
    { ok: false, task: { ...task, limited: true } },
    ['carry on elsewhere', 'park'],
    false,
  ],
  [
    'work that was done before its plan ran out',
    { ok: true, task: { ...task, limited: true } },
    ['wait for files', 'finish'],
    false,
  ],
])('%s', (_, end, expected, noted) => {
  // Order counts, as steps are tried in turn; `toBe` would fail on these newly built arrays.
  expect(followUps(end)).toEqual(expected)
  expect(needsNote(end)).toBe(noted)
})
