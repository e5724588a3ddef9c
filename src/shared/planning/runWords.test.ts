/*
 * Checks what runWords says of times, cards and blockers at different run statuses. One small plan
 * serves the tests: "menu" comes after "keys", which only the person can do, and after "gone",
 * which is never on the board.
 */
import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import type { AutopilotRun, AutopilotStatus, Blocker } from './autopilot'
import { clock, needsYou, runBlockers, runsAfter } from './runWords'

const run = (status: AutopilotStatus, rest: Partial<AutopilotRun> = {}): AutopilotRun => ({
  status,
  plan: [
    { cardId: 'keys', sprintId: 's', tag: 'needs-you', need: 'sign-in' },
    { cardId: 'menu', sprintId: 's', tag: 'auto', after: ['gone', 'keys'] },
  ],
  ...rest,
})

test('a time names its day unless that is today', () => {
  // Built from local time, so the results don't depend on the time zone. Hours 0 and 12 both show
  // as 12.
  const at = (day: number, hour: number) => new Date(2026, 0, day, hour, 5).getTime()
  expect([at(5, 0), at(5, 12), at(7, 17)].map(time => clock(time, at(5, 9)))).toEqual([
    '12:05am',
    '12:05pm',
    'Jan 7, 5:05pm',
  ])
})

test("a run's plan speaks on a card only while it counts", () => {
  const [keys, menu] = [card('keys'), card('menu')]
  expect(needsYou(keys, run('finished'), [])).toBeUndefined()
  // The plan gives no reason, so the text is made from the entry's need.
  expect(needsYou(keys, run('waiting'), [])).toBe('Needs a sign-in.')
  expect(needsYou(keys, run('awaiting'), [])).toBeUndefined()
  expect(runsAfter(run('running'), menu, [keys], [])).toBe('Autopilot · runs after keys')
  // With "keys" done only "gone" is left, and a card that isn't on the board holds nothing back.
  expect(runsAfter(run('paused'), menu, [{ ...keys, column: 'done' }], [])).toBe('Autopilot · up next')
  expect(runsAfter(run('awaiting'), menu, [keys], [])).toBeUndefined()
  const failed = [{ cardId: 'menu', sprintId: 's', tag: 'auto', failed: 'It broke.' }] as const
  expect(runsAfter(run('running', { plan: failed }), menu, [], [])).toBeUndefined()
})

test('blockers come by what they free, the account first among equals, and end with the run', () => {
  // The account is listed last, so keeping the given order among equals would fail the test.
  const blockers = Object.entries({ a: 1, b: 2, account: 1 }).map(
    ([id, unblocks]) => ({ id, unblocks }) as Blocker,
  )
  expect(runBlockers(run('waiting', { blockers })).map(({ id }) => id)).toEqual(['b', 'account', 'a'])
  expect(runBlockers(run('finished', { blockers }))).toEqual([])
})
