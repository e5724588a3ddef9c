/*
 * Checks which section each task is listed in, which sections start folded and how many rows they
 * show, and which cards offer Start.
 */
import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import { task } from '../../../test/kit/task'
import { canStart } from './startable'
import { isFolded, readFolds, taskSections, visibleRows } from './taskSections'

test("tasks go by their status, else by their card's column, newest first", () => {
  // The later `updatedAt` has to bring `failed` ahead of `reviewed`, which stands before it here.
  const tasks = [
    task('runs', 'running'),
    task('waits', 'waiting'),
    task('reviewed', 'carded'),
    task('failed', 'failed', { updatedAt: 2 }),
    task('restarted', 'superseded'),
    task('put back', 'superseded'),
    task('next', 'queued'),
    task('alone', 'carded'),
  ]
  // Card `a` is in Backlog while its task runs, so the status must win over the column. No card
  // holds `restarted`, so that superseded run is left out, while `put back` is kept by its card.
  // `alone` has no card either, but isn't superseded, and falls back to To do.
  const board = [
    card('a', { taskId: 'runs', column: 'backlog' }),
    card('b', { taskId: 'waits', column: 'doing' }),
    card('c', { taskId: 'reviewed', column: 'review' }),
    card('d', { taskId: 'next', column: 'doing' }),
    card('e', { taskId: 'put back', column: 'todo' }),
  ]
  expect(taskSections(tasks, board).map(section => [section.key, section.tasks.map(({ id }) => id)])).toEqual(
    [
      ['working', ['runs', 'waits']],
      ['queued', ['next']],
      ['todo', ['put back', 'alone']],
      ['finished', ['failed', 'reviewed']],
    ],
  )
})

test('a long Finished starts folded and shows ten, unless the person chose otherwise', () => {
  expect([isFolded('finished', 5, {}), isFolded('finished', 6, {}), isFolded('todo', 6, {})]).toEqual([
    false,
    true,
    false,
  ])
  // A stored `false` is a choice too: only an absent one falls back to the limit of five.
  expect(isFolded('finished', 60, readFolds('{"finished":false}'))).toBe(false)
  // Unknown sections and values that aren't booleans are dropped one by one, and the rest is kept.
  expect(readFolds('{"todo":true,"other":true,"working":1}')).toEqual({ todo: true })
  expect(['{', '[]', null].map(readFolds)).toEqual([{}, {}, {}])
  const twelve = Array.from({ length: 12 })
  expect([false, true].map(all => visibleRows('finished', twelve, all).more)).toEqual([2, 0])
})

// No task is called `gone`, so its card offers Start only when `stoppedRun` names that same run. A
// task that is still known and has run, such as `failed`, rules Start out even then.
test.each([
  [{}, true],
  [{ assigning: true }, false],
  [{ column: 'backlog', assignee: 'me' }, false],
  [{ column: 'doing' }, false],
  [{ taskId: 'draft' }, true],
  [{ taskId: 'failed' }, false],
  [{ taskId: 'gone' }, false],
  [{ taskId: 'gone', stoppedRun: 'gone' }, true],
  [{ taskId: 'failed', stoppedRun: 'failed' }, false],
] as const)('whether %j can start', (fields, can) =>
  expect(canStart(card('a', fields), [task('draft', 'carded'), task('failed', 'failed')])).toBe(can),
)
