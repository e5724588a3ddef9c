/*
 * Checks how `compactTasks` shortens a task list and its inbox, and how `appendArchive` writes out
 * what was archived. The small builders fill in a whole task or inbox item, so that a case names
 * just the fields it turns on. `compact` passes them on with a fixed time, and the result of one
 * call can be fed into the next, as happens when a project is opened repeatedly. Apart from the
 * archive test, which writes to a temporary folder, the cases work on plain values.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { temporaryFolder } from '../../../../test/kit/project'
import type { InboxItem, Task } from '../../../shared/tasks/tasks'
import { appendArchive, archiveFile, compactTasks } from './compactTasks'

const DAY = 86_400_000
const NOW = 1000 * DAY

/**
 * A plain task has failed and is recent, so it may be folded but not archived. It has no `runOf`:
 * it folds only when a case adds that or a card with its agent and title.
 */
const task = (id: string, more: Partial<Task> = {}): Task => ({
  id,
  agentId: 'ada',
  title: 'Log in',
  brief: '',
  status: 'failed',
  createdAt: NOW - 1000,
  updatedAt: NOW,
  ...more,
})

const item = (taskId: string, at: number, ok = true): InboxItem => ({
  id: taskId,
  at,
  taskId,
  title: '',
  agentId: 'ada',
  ok,
  summary: '',
})

const compact = (
  tasks: readonly Task[],
  {
    keep = [],
    cards = [],
    taskInbox = [],
  }: {
    readonly keep?: readonly string[]
    readonly cards?: readonly { readonly id: string; readonly assignee?: string; readonly title: string }[]
    readonly taskInbox?: readonly InboxItem[]
  } = {},
) => compactTasks({ tasks, taskInbox, cards, keep: new Set(keep), now: NOW })

const ids = (tasks: readonly { readonly id: string }[]) => tasks.map(({ id }) => id).join(' ')

describe('failed runs of a card', () => {
  const runOf = 'card'

  test('become one record, again and again', () => {
    const runs = [
      task('a', { runOf, costUsd: 0.5, createdAt: 5, updatedAt: NOW - 1 }),
      task('b', { runOf, costUsd: 0.25, status: 'superseded' }),
      task('c', { runOf, costUsd: 0.125 }),
      task('d', { runOf, costUsd: 1, updatedAt: NOW - 1 }),
    ]
    // The item of `a` goes with its run. The last one stays although no task has its id, since
    // only runs folded in this pass take their items along.
    const taskInbox = [item('a', 1), item('c', 2), item('gone long ago', 3)]
    // `b` and `c` were updated at the same time; on a tie the later in the list wins, so `c`
    // carries the record.
    const first = compact(runs.slice(0, 3), { taskInbox })
    expect(first).toEqual({
      tasks: [{ ...runs[2], folded: { count: 3, since: 5, costUsd: 0.875 } }],
      taskInbox: taskInbox.slice(1),
      folded: 2,
      archived: [],
    })
    // The record counts with its own totals, not as one run: 3 + 1 = 4, and 0.875 + 0.00006 =
    // 0.87506, which rounds to 0.8751.
    const again = compact([...first.tasks, task('e', { runOf, costUsd: 0.00006 })])
    expect(again.tasks).toEqual([
      task('e', { runOf, costUsd: 0.00006, folded: { count: 4, since: 5, costUsd: 0.8751 } }),
    ])
  })

  // The last column lists the ids left. With `b` kept, `a` still folds into `c` around it.
  test.each<[string, readonly Task[], Parameters<typeof compact>[1], string]>([
    ['one run', [task('a', { runOf })], {}, 'a'],
    ['runs of two cards', [task('a', { runOf }), task('b', { runOf: 'other' })], {}, 'a b'],
    ['runs of two agents', [task('a', { runOf }), task('b', { runOf, agentId: 'bo' })], {}, 'a b'],
    [
      'a run something points at',
      [task('a', { runOf }), task('b', { runOf }), task('c', { runOf })],
      { keep: ['b'] },
      'b c',
    ],
    ['a run that went well', [task('a', { runOf }), task('b', { runOf, status: 'done' })], {}, 'a b'],
    [
      'runs known by their title',
      [task('a', { title: ' log IN' }), task('b')],
      { cards: [{ id: 'x', assignee: 'ada', title: 'Log in ' }] },
      'b',
    ],
    [
      'runs whose title two cards share',
      [task('a'), task('b')],
      {
        cards: [
          { id: 'x', assignee: 'ada', title: 'Log in' },
          { id: 'y', assignee: 'ada', title: 'log in' },
        ],
      },
      'a b',
    ],
    ['runs without a card', [task('a'), task('b')], { cards: [{ id: 'x', title: 'Log in' }] }, 'a b'],
  ])('%s', (_, tasks, options, left) => {
    expect(ids(compact(tasks, options).tasks)).toBe(left)
  })
})

test('tasks that ended more than 30 days ago go to the archive', () => {
  // A day past the limit of 30. `recent` has this `updatedAt` too, but its `finishedAt` of 29 days
  // ago takes precedence.
  const old = { updatedAt: NOW - 31 * DAY }
  const tasks = [
    task('done', { status: 'done', finishedAt: NOW - 31 * DAY }),
    task('recent', { status: 'done', finishedAt: NOW - 29 * DAY, ...old }),
    task('kept', { status: 'done', ...old }),
    task('carded', { status: 'carded', ...old }),
    task('queued', { status: 'queued', ...old }),
    task('declined', { status: 'declined', ...old }),
    task('failed', old),
  ]
  const { tasks: left, archived } = compact(tasks, { keep: ['kept'] })
  expect(ids(archived)).toBe('done carded failed')
  expect(ids(left)).toBe('recent kept queued declined')
})

test('the inbox keeps 200 items: the oldest finished ones go first', () => {
  // Index 0 is the newest, and the items from 150 on are failures. Three are too many, so 147 to
  // 149 go, the oldest that went well, though the failures are older.
  const items = Array.from({ length: 203 }, (_, index) => item(`${index}`, 1000 - index, index < 150))
  expect(ids(compact([], { taskInbox: items }).taskInbox)).toBe(
    ids(items.filter((_, index) => index < 147 || index > 149)),
  )
  const failures = items.map(one => ({ ...one, ok: false }))
  expect(ids(compact([], { taskInbox: failures }).taskInbox)).toBe(ids(failures.slice(0, 200)))
})

test('the archive grows by a line for each task', async () => {
  const file = archiveFile(join(await temporaryFolder(), 'state.json'))
  // An empty list returns before anything is written, so no file appears.
  appendArchive(file, [])
  expect(existsSync(file)).toBe(false)
  appendArchive(file, [task('a')])
  appendArchive(file, [task('b'), task('c')])
  expect(file).toMatch(/state\.archive\.jsonl$/)
  expect(readFileSync(file, 'utf8')).toBe(
    [task('a'), task('b'), task('c')].map(one => `${JSON.stringify(one)}\n`).join(''),
  )
})
