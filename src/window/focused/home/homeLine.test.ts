/*
 * Checks which line homeLine picks for a business where nobody counts as busy. Each case lays a
 * few fields over an empty office with a lead and one hire.
 */
import { expect, test } from 'vitest'
import { card } from '../../../../test/kit/card'
import { task } from '../../../../test/kit/task'
import { lead } from '../../../../test/kit/window'
import { hire } from '../../../../test/window/focused/teamsOffice'
import { emptyOffice, type OfficeState } from '../../app/state/officeState'
import { homeLine } from './homeLine'

const AWAY = "Claude doesn't answer: waits until 9am"
const shared = { userId: 'me', people: [], alone: false }
/**
 * Its task is in no case's task list, so only the board tells of this job.
 */
const elsewhere = card('menu', { column: 'doing', taskId: 'theirs' })

// In the third case job b has no waitsFor of its own, yet the line must not become "The team is
// working". The last two cases differ only in needsInput, which stops the other computer's job
// from counting as under way.
test.each<[string, Partial<OfficeState>, string]>([
  ['nothing', {}, 'All quiet'],
  ['a job that starts', { tasks: [task('a', 'queued')] }, 'The team is working'],
  [
    'jobs that wait for Claude, and one behind them',
    { tasks: [task('a', 'queued', { waitsFor: AWAY }), task('b', 'queued')] },
    AWAY,
  ],
  [
    "a teammate's job, which may wait for them",
    { board: [elsewhere], myReviews: shared },
    'Work is under way on another computer',
  ],
  [
    "a teammate's job that waits for them",
    {
      board: [{ ...elsewhere, needsInput: { reason: 'elsewhere', question: 'Start it here?', since: 1 } }],
      myReviews: shared,
    },
    'Nothing running',
  ],
])('the home of a business with %s says what holds now', (_, office, line) => {
  expect(homeLine({ ...emptyOffice, agents: [lead, hire('Ada', 'x')], ...office }, 'Juno')).toBe(line)
})
