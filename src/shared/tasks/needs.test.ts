/*
 * Checks how a question to the person was settled, whether a note asks about the card of a given
 * title, and whether a card's work is finished.
 */
import { expect, test } from 'vitest'
import { isParkNote, needsOutcome } from './needs'
import { isFinished } from './taskStates'

const needsInput = { reason: 'asked', question: 'Which?', since: 1 } as const

// A card in Done settles the question even while its task is running, since the column is checked
// before the other statuses are looked up. Among the failures, `Stopped: moved` has to be tried
// before the shorter `Stopped`, which would match it too.
test.each([
  [undefined, undefined, 'No longer needed'],
  [{ status: 'input' }, { column: 'doing', needsInput }, undefined],
  [{ status: 'input' }, { column: 'doing' }, 'No longer needed'],
  [{ status: 'done' }, { column: 'review', needsInput }, undefined],
  [{ status: 'done' }, { column: 'done', needsInput }, 'Finished'],
  [{ status: 'running' }, { column: 'done' }, 'Finished'],
  [{ status: 'queued' }, { column: 'doing' }, 'Running again'],
  [{ status: 'failed', result: 'Stopped: moved to Backlog' }, undefined, 'Moved off Doing'],
  [{ status: 'failed', result: 'Sent back by Ana' }, undefined, 'Sent back to To do'],
  [{ status: 'failed', result: 'Stopped.' }, undefined, 'Stopped'],
  [{ status: 'failed' }, undefined, "Couldn't finish"],
] as const)('a question about %j on %j ends as "%s"', (task, card, outcome) => {
  expect(needsOutcome(task, card)).toBe(outcome)
})

// An error note must begin with the quoted title. Other notes need a name before the phrase: with
// none, the phrase is found at index 0 and fails, and an opening quote in that part, as in
// `“Box”`, fails too.
test.each([
  ['“Cart”: no room', 'error', true],
  ['Sam asks about “Cart”: which?', undefined, true],
  ['Sam stopped on “Cart” to ask: which?', 'info', true],
  [' asks about “Cart”: which?', undefined, false],
  ['“Box” asks about “Cart”: which?', undefined, false],
  ['Sam asks about “Cart 2”: which?', undefined, false],
] as const)('whether %j, as %s, asks about the card', (text, tone, asks) => {
  expect(isParkNote({ text, ...(tone && { tone }) }, 'Cart')).toBe(asks)
})

test('a card is finished once its own task is done', () => {
  const task = {
    id: 't',
    agentId: 'a',
    title: '',
    brief: '',
    status: 'done',
    createdAt: 1,
    updatedAt: 1,
  } as const
  expect(isFinished({ column: 'review', taskId: 't' }, [task])).toBe(true)
  // Tasks may also come as a Map, looked up by `get`. The Done column isn't enough when the task
  // itself failed.
  expect(isFinished({ column: 'done', taskId: 't' }, new Map([['t', { ...task, status: 'failed' }]]))).toBe(
    false,
  )
  expect(isFinished({ column: 'doing', taskId: 't' }, [task])).toBe(false)
  // Without a task id nothing is found, so even a card in Done doesn't count.
  expect(isFinished({ column: 'done' }, [task])).toBe(false)
})
