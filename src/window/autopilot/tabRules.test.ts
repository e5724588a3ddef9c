/*
 * Checks how typed caps are read and when a failed planning is still shown, with or without a
 * retry.
 */
import { expect, test } from 'vitest'
import type { AutopilotRun } from '../../shared/planning/autopilot'
import { readCap } from './readCap'
import { failedPlanning } from './tabRules'

// " 12,5 $" loses the sign, then its outer spaces, and its comma becomes a point: 12.5. A lone "$"
// leaves empty text, which is a valid answer without an amount.
test.each([
  ['$1,250', 1250],
  ['1,250,000.5', 1_250_000.5],
  ['12,50', 12.5],
  [' 12,5 $', 12.5],
  ['$', undefined],
])('a cap typed as "%s" is %s', (text, amount) => expect(readCap(text)).toEqual({ amount }))

// In "1,2500" four digits follow the comma, so neither pattern takes it. "1.250,50" becomes
// "1.250.50", which is no number.
test.each(['abc', '-5', '12,', ',', '1,2500', '1,2,3', '1.250,50'])('"%s" is no cap', text =>
  expect(readCap(text)).toBeUndefined(),
)

const sprints = [{ id: 'one', goal: 'Open', estimateUsd: 1, selected: true, cardIds: [] }]

test.each<[string, 'plan' | 'update', Partial<AutopilotRun>, string]>([
  ['a first planning', 'plan', { status: 'idle' }, 'autopilot_start'],
  ['an update', 'update', { status: 'waiting', sprints, newCards: ['a'] }, 'autopilot_update'],
  ['an update whose cards are gone', 'update', { status: 'awaiting', sprints }, 'no retry'],
  ['an update of a discarded plan', 'update', { status: 'idle', newCards: ['a'] }, 'hidden'],
  ['an update of a run that ended', 'update', { status: 'finished', sprints, newCards: ['a'] }, 'hidden'],
])('the failure of %s', (_, kind, run, expected) => {
  const planning = { kind, startedAt: 1, steps: [], failed: true }
  const failed = failedPlanning({ status: 'idle', plan: [], planning, ...run })
  // Keeps apart a failure that is hidden and one that shows without a retry.
  expect(failed ? (failed.retry?.type ?? 'no retry') : 'hidden').toBe(expected)
})
