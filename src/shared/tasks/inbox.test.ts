/*
 * Checks how ended tasks replace one another in the inbox, how a report becomes one line, and in
 * what order the items are listed.
 */
import { expect, test } from 'vitest'
import { addToInbox, inboxItemFor, inboxOrder } from './inbox'

const item = (taskId: string, cardId?: string, report = 'Done.') =>
  inboxItemFor({
    id: `${taskId} ended`,
    at: 1,
    taskId,
    cardId,
    title: 'Menu',
    agentId: 'ada',
    ok: true,
    report,
  })

test('a newer end takes the place of the same task’s and the same card’s', () => {
  const items = [item('a', 'card'), item('b'), item('c')]
  const ids = (added: ReturnType<typeof item>) => addToInbox(items, added).map(({ taskId }) => taskId)
  // Task `d` is new but shares its card with `a`, which is enough to drop `a`.
  expect(ids(item('d', 'card'))).toEqual(['b', 'c', 'd'])
  expect(ids(item('b'))).toEqual(['a', 'c', 'b'])
  // Two absent card ids don't count as the same card, or `b` and `c` would go too.
  expect(ids(item('d'))).toEqual(['a', 'b', 'c', 'd'])
})

// 201 characters become 199 and the ellipsis, 200 in all.
test.each([
  ['\n \n  Written. \nMore', 'Written.'],
  ['', ''],
  ['x'.repeat(200), 'x'.repeat(200)],
  ['x'.repeat(201), `${'x'.repeat(199)}…`],
])('the report %j is shown as %j', (report, summary) => {
  expect(item('a', undefined, report).summary).toBe(summary)
})

test('failures lead the inbox, oldest first, and finished tasks follow, newest first', () => {
  const items = [3, 1, 4, 2].map(at => ({ ...item(`task${at}`), at, ok: at % 2 === 0 }))
  expect(inboxOrder(items).map(({ at }) => at)).toEqual([1, 3, 4, 2])
})
