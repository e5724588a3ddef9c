/*
 * Checks that an edit is merged into a record that has changed meanwhile.
 */
import { expect, test } from 'vitest'
import { withChanges } from './withChanges'

test('only what changed is taken over, also within records and lists', () => {
  const before = { name: 'a', cap: { day: 1, task: 5 }, rules: ['x', 'y'], branch: 'dev' }
  const after = { name: 'a', cap: { day: 2, task: 5 }, rules: ['y', 'z'], branch: undefined }
  const now = { name: 'b', cap: { day: 1, task: 9 }, rules: ['x', 'y', 'new'], branch: 'dev', more: true }
  // 'x' goes because only `after` lacks it; 'new' stays, last, because neither side of the edit
  // knew it. `branch` remains as a key holding undefined, which `toEqual` ignores.
  expect(withChanges(now, before, after)).toEqual({
    name: 'b',
    cap: { day: 2, task: 9 },
    rules: ['y', 'z', 'new'],
    more: true,
  })
})
