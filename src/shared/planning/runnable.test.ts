/*
 * Runs two tables of cases. The first hands candidates to pickRunnable beside one running card on
 * src/r.py and checks both who starts and what the others say. The second lays changed facts over
 * a roomy default for parallelLimit.
 */
import { expect, test } from 'vitest'
import { parallelLimit, pickRunnable } from './runnable'

const on = (id: string, ...files: string[]) => ({ id, title: id, files })

// A path such as src/ covers what lies below it, so it meets src/r.py. With 0 slots the loop ends
// before it looks at a card, so even an overlapping one gets no waiting line.
test.each([
  [
    [on('a', 'src/'), on('b', 'b'), on('c', 'c')],
    1,
    'b',
    { a: 'Waiting: touches r.py, which “runs” is editing' },
  ],
  [[on('a', 'x/'), on('b', 'x/')], 2, 'a', { b: 'Waiting: touches x, which “a” is editing' }],
  [[on('a')], 1, '', { a: 'Waiting: it lists no files, so it runs alone' }],
  [
    [{ ...on('a', 'src/a.py'), cautious: true }],
    1,
    '',
    { a: 'Waiting: touches r.py, which “runs” is editing' },
  ],
  [[on('a', 'src/')], 0, '', {}],
])('of %j with %i slots, “%s” starts', (candidates, slots, started, lines) => {
  const { start, waits } = pickRunnable(candidates, [on('runs', 'src/r.py')], slots)
  expect([start.map(({ id }) => id).join(''), Object.fromEntries(waits)]).toEqual([started, lines])
})

// The defaults allow 3 by agents, 4 by cores and 8 by memory, so agents decide. Half a gigabyte
// gives 0, raised to 1. On a tie the earlier limit names the reason.
test.each([
  [{}, 3, 'one card per agent'],
  [{ freeMemGb: 10 }, 2, 'free memory'],
  [{ freeMemGb: 0.5 }, 1, 'free memory'],
  [{ manual: 9 }, 6, 'set by hand'],
  [{ manual: 0, agents: 1, nearUsageLimit: true }, 1, 'one agent'],
  [{ budgetUsed: 0.8, agents: 9 }, 4, 'CPU cores'],
  [{ budgetUsed: 0.81 }, 1, "over 80% of today's budget"],
])('with %j, %i run at once: %s', (facts, n, reason) => {
  expect(parallelLimit({ agents: 3, cpus: 8, freeMemGb: 32, nearUsageLimit: false, ...facts })).toEqual({
    n,
    reason,
  })
})
