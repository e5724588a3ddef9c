/*
 * Runs the wait functions over one small fixed board and its tasks, and checks what each wait
 * comes to. The table takes one wait at a time to `waitStatus`; the later tests cover a paused
 * run, waits derived from drafts, and `blockedBy`. Ids in a wait may name a card or its task, so
 * the fixtures mix both kinds.
 */
import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import { task } from '../../../test/kit/task'
import type { BlockerReason, CardWait } from './board'
import type { AutopilotStatus, Blocker } from '../planning/autopilot'
import { countWaiters, isBlocked, waitOf, waitStatus } from './waitStatus'

/**
 * "dismissed" has no card on the board, so its title can only come from the task. "gone" exists
 * nowhere.
 */
const tasks = [
  task('t-failed', 'failed', { result: 'Interrupted by a restart.' }),
  task('t-runs', 'running'),
  task('dismissed', 'declined'),
  task('t-draft', 'proposed', { after: ['t-runs', 'done', 'gone'] }),
  task('t-free', 'proposed', { after: ['done'] }),
]
const board = [
  card('done', { column: 'done' }),
  card('open'),
  card('runs', { taskId: 't-runs', column: 'doing' }),
  card('failed', { taskId: 't-failed' }),
  card('asks', { needsInput: { reason: 'asked', question: 'Soup?', since: 1 } }),
  card('limited', { needsInput: { reason: 'usage-limit', question: 'Paused', since: 1 } }),
  card('skipped', { blocked: 'Skipped by Autopilot' }),
  card('draft', { taskId: 't-draft' }),
  card('free', { taskId: 't-free' }),
]
/**
 * A mark goes on the first id alone, so a marked case has to put the card it is about first.
 */
const wait = (on: readonly string[], mark?: BlockerReason): CardWait => ({
  on,
  reason: '',
  label: 'Waiting on Ada',
  kind: 'parked',
  since: 1,
  blocked: mark && { cardId: on[0] ?? '', reason: mark, at: 1 },
})

// Blocked wins over order: in `['open', 'failed']` the first card merely waits, yet the second
// decides. In `['done', 't-runs', 'open']` the done card drops out, which leaves "runs" and 1
// more.
test.each([
  [wait(['done']), undefined],
  [wait(['done', 't-runs', 'open']), { kind: 'waiting', title: 'runs', more: 1 }],
  [wait(['gone']), { kind: 'waiting', title: 'Ada', more: 0 }],
  [wait(['open', 'failed']), { kind: 'blocked', cardId: 'failed', reason: 'was interrupted' }],
  [wait(['asks']), { kind: 'blocked', reason: 'needs you', asks: true }],
  // It goes on by itself.
  [wait(['limited']), { kind: 'waiting', title: 'limited' }],
  [wait(['skipped']), { kind: 'blocked', reason: 'was skipped' }],
  [wait(['open'], 'loop'), { kind: 'blocked', reason: "can't be done before it" }],
  [wait(['open'], 'stopped'), { kind: 'blocked', reason: 'was stopped' }],
  [wait(['runs'], 'stopped'), { kind: 'waiting' }],
  [wait(['dismissed'], 'declined'), { kind: 'blocked', title: 'dismissed', reason: 'was declined' }],
  // It runs again, and the engine has yet to take its mark off.
  [wait(['runs'], 'failed'), { kind: 'waiting' }],
])('how a wait stands: %#', (waiting, status) =>
  expect(waitStatus(waiting, board, tasks)).toEqual(status && expect.objectContaining(status)),
)

test('a card that goes on after the sign-in a run asks for blocks none that wait for it', () => {
  const account = { id: 'account', kind: 'account', unblocks: 1, waiting: [] } as unknown as Blocker
  const stands = (status: AutopilotStatus) => {
    const cards = [card('out', { taskId: 't-out', blocked: "Not signed in, so it can't run" })]
    const known = [task('t-out', 'failed', { result: 'Not logged in · Please run /login' })]
    // The mark "failed" has no words of its own in `waitStatus`, so only the run's status tells
    // the two results apart.
    return waitStatus(wait(['out'], 'failed'), cards, known, {
      autopilot: { status, plan: [], blockers: [account] },
    })?.kind
  }
  expect([stands('running'), stands('finished')]).toEqual(['waiting', 'blocked'])
})

test('a draft waits on the open cards that it comes after, and counts as their waiter', () => {
  // The array must match in length too, so this also proves that "free", whose only predecessor is
  // done, gets no wait.
  expect(board.flatMap(each => waitOf(each, board, tasks) ?? [])).toMatchObject([
    { on: ['runs'], label: 'Starts after 1 card' },
  ])
  expect([...countWaiters(board, tasks)]).toEqual([['runs', 1]])
})

test('open blockers block a card only while it has no wait', () => {
  const held = card('held', { blockedBy: ['gone', 'open'] })
  // "gone" isn't on the board and holds nothing up here; "open" alone makes the first result true.
  expect([isBlocked(held, undefined, board), isBlocked(held, wait(['open']), board)]).toEqual([true, false])
  expect(isBlocked(card('a', { blockedBy: ['gone', 'done'] }), undefined, board)).toBe(false)
})
