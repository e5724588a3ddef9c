/*
 * Turns single tasks and whole boards into tray rows and checks their text, their order and when
 * there is none. The table of cases puts one task's card on a small board and reads the first row.
 * The last test hands agentTaskRows a clock and follows one agent's rows as a finished task drops
 * out.
 */
import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import { task } from '../../../test/kit/task'
import { withoutOffice } from '../standing/cardNeeds'
import type { BoardCard } from '../board/board'
import type { Task, TaskStatus } from './tasks'
import { numberInLine } from './taskStates'
import { agentTaskRows, trayRows } from './trayRows'

const waits = (...on: string[]): Partial<BoardCard> => ({
  waiting: { on, reason: '', label: 'Waiting on Ben: the sign', kind: 'after', since: 1 },
})
/**
 * Cards to wait on. They must give no rows of their own, since some cases expect the first row to
 * be missing.
 */
const others = [
  card('open'),
  card('done', { column: 'done' }),
  card('skipped', { blocked: 'Skipped for now' }),
]

// The last column is undefined where the task gets no row. "Stopped." can be retried from its
// place on the board but not from the backlog; a failed task on a done card drops out whatever its
// result.
test.each<[TaskStatus, Partial<Task>, Partial<BoardCard>, string | undefined]>([
  ['running', { step: 'Writing' }, {}, 'Writing'],
  ['running', {}, {}, 'Working'],
  ['queued', { queuePos: 1, paused: true }, {}, 'Paused · next'],
  ['queued', { queuePos: 2 }, {}, 'Queued · #3'],
  ['waiting', {}, waits('done', 'open', 'gone'), 'Waiting on open +1'],
  ['waiting', {}, waits('done'), 'Waiting on Ben · the sign'],
  ['waiting', {}, waits('open', 'skipped'), 'Blocked: skipped was skipped'],
  ['input', {}, { needsInput: { reason: 'permission', question: '', since: 1 } }, 'Needs your permission'],
  ['failed', { result: 'It broke.' }, {}, "Couldn't finish"],
  ['failed', { result: 'Stopped.' }, {}, 'Stopped mid-run'],
  ['failed', { result: 'Stopped.' }, { column: 'backlog' }, undefined],
  ['failed', { result: 'You sent it back.' }, {}, undefined],
  ['failed', { result: 'It broke.' }, { column: 'done' }, undefined],
])('a task that is %s with %j on a card with %j reads %j', (status, ofTask, ofCard, line) => {
  const board = [card('menu', { taskId: 't', ...ofCard }), ...others]
  // No agent has a line to offer here, so a running task without a step falls through to
  // "Working".
  const rows = trayRows({ ...withoutOffice(task('t', status, ofTask)), board }, () => undefined)
  expect(rows[0]?.line).toBe(line)
})

test('what an agent is at comes first in its line, unless its first card waits for a limit itself', () => {
  const numbers = (status: 'working' | 'idle') =>
    [undefined, 1, 2].map(queuePos => numberInLine({ queuePos }, { status }))
  // Queue places 1 and 2 become 2 and 3 behind a task in progress. Without a place there is no
  // number.
  expect([numbers('working'), numbers('idle')]).toEqual([
    [undefined, 2, 3],
    [undefined, 1, 2],
  ])
})

test("a tray has its agent's tasks in the order of the work, and a finished one for a moment", () => {
  const tasks = [
    task('failed', 'failed'),
    task('later', 'queued', { queuePos: 2 }),
    task('next', 'queued', { queuePos: 1 }),
    task('running', 'running'),
    task('finished', 'done', { updatedAt: 1000 }),
    task('bens', 'running', { agentId: 'ben' }),
  ]
  // The cards name ben, so ada's rows can only be found through the agent of their tasks.
  const board = tasks.map(({ id }) => card(id, { taskId: id, assignee: 'ben' }))
  const adas = (now: number) =>
    agentTaskRows({ ...withoutOffice(), board, tasks }, () => undefined, now)
      .get('ada')
      ?.map(row => row.card.id)
  // At 2399 the task finished 1399 ms ago, just inside DONE_LINGER_MS of 1400; at 2400 it is out.
  expect(adas(2399)).toEqual(['finished', 'running', 'next', 'later', 'failed'])
  expect(adas(2400)).toEqual(['running', 'next', 'later', 'failed'])
  // It finished while the clock ran ahead, which was set right since.
  expect(adas(999)).toEqual(['running', 'next', 'later', 'failed'])
})
