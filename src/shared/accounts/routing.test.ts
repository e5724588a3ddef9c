/*
 * Checks the reading of plan limits first and then the routing that is built on it. Two tables fix
 * when a limit counts as hot and how much room a plan has left; the third hands whole lists of
 * plans to route and compares the placement, the tier and the reason. Since route filters by
 * planHot and ranks by roomLeft, a change in the limit rules can turn rows of the third table too.
 * The time is passed into each of these calls, so no result depends on the real clock.
 */
import { expect, test } from 'vitest'
import type { LimitWindow, PlanState } from './accounts'
import { isHot, planHot, planName, roomLeft, runtimeOfService } from './plans'
import { route, tierFor, type RoutingJob } from './routing'

const NOW = Date.UTC(2026, 0, 15, 12)
const HOUR = 3_600_000
const DAY = 24 * HOUR

/**
 * Leaves resetsAt out when no time is given, because an unknown reset is a case of its own. Zero
 * and negative values still set it: 0 gives a window that starts over exactly at NOW.
 */
const window = (id: string, utilization: number, resetsIn?: number, label = ''): LimitWindow => ({
  id,
  label,
  utilization,
  ...(resetsIn !== undefined && { resetsAt: new Date(NOW + resetsIn).toISOString() }),
})

/**
 * The limits count as read just now unless `more`, which is spread last, replaces them. For this
 * five-hour window 70 is still cool and 71 is hot, which the routing rows below build on.
 */
const plan = (runtime: string, used = 0, more: Partial<PlanState> = {}): PlanState => ({
  runtime,
  windows: [window('five_hour', used)],
  limitsAt: NOW,
  ...more,
})

// A window can be hot because it is nearly full or because it fills faster than its time passes.
// With 4 of 7 days to go, about 43% of the week is gone: 60% used is hot, 50% isn't. Without a
// reset time that share can't be worked out, so 60% stays cool.
test.each([
  ['a week at 90%', [window('seven_day', 90)], true],
  ['five hours at 70%', [window('five_hour', 70)], false],
  ['five hours at 70.1%', [window('five_hour', 70.1)], true],
  ['five hours by another name', [window('gemini-5h', 71)], true],
  ['60% of a week after 3 days', [window('seven_day', 60, 4 * DAY)], true],
  ['50% of a week after 3 days', [window('seven_day', 50, 4 * DAY)], false],
  ['60% of a week, nobody knows since when', [window('seven_day', 60)], false],
  ['30% of a week on its first day', [window('seven_day', 30, 6 * DAY)], false],
  ['50% of a month after 10 days', [window('primary', 50, 20 * DAY, 'Monthly')], true],
  ['a limit that has started over', [window('seven_day', 95, 0)], false],
])('close to a limit: %s', (_, windows, hot) => {
  expect(isHot(windows, NOW)).toBe(hot)
})

// A reading counts up to an age of exactly 6 hours; one millisecond more and the plan shows its
// full 100 again. Room is what the fullest counting window leaves: 40% used gives 60, although a
// window that doesn't count stands at 95%.
test.each<[string, PlanState, number, boolean]>([
  ['read too long ago', plan('codex', 80, { limitsAt: NOW - 6 * HOUR - 1 }), 100, false],
  ['read just in time', plan('codex', 80, { limitsAt: NOW - 6 * HOUR }), 20, true],
  ['for one model only', { runtime: 'claude', windows: [window('seven_day_opus', 95)] }, 100, false],
  ['that have started over', { runtime: 'codex', windows: [window('seven_day', 95, -1)] }, 100, false],
  [
    'by the ids that count',
    { runtime: 'antigravity', windows: [window('gemini-5h', 40), window('x', 95)] },
    60,
    false,
  ],
  [
    'by the labels that count',
    { runtime: 'antigravity', windows: [window('a', 95, HOUR, 'Gemini · Weekly'), window('b', 10)] },
    5,
    true,
  ],
])('what is left of a plan with limits %s', (_, state, left, hot) => {
  expect(roomLeft(state, NOW)).toBe(left)
  expect(planHot(state, NOW)).toBe(hot)
})

/**
 * Lies after NOW because firstBack passes over times that aren't ahead.
 */
const BACK = NOW + HOUR

// The plans stand in an order that the result must not follow. With hard work, Claude at 71% drops
// out as hot, and codex wins by the fixed order although antigravity has more room, 100 against
// 50. With equal plans the ranks differ by 0, so the fixed order puts Claude first. With every
// plan hot, room decides again: codex has 20 left and Claude 5.
test.each<[string, RoutingJob, readonly PlanState[], object, string]>([
  ['no plan', {}, [], { wait: true }, 'no plan is signed in'],
  [
    'a hot plan alone',
    {},
    [plan('codex', 95)],
    { runtime: 'codex', effort: 'medium' },
    'the only plan signed in',
  ],
  [
    'its only plan excluded',
    { exclude: ['codex'] },
    [plan('codex')],
    { wait: true },
    'its only plan is used up',
  ],
  [
    'one plan out, one excluded',
    { exclude: ['codex'] },
    [plan('claude', 0, { outUntil: BACK }), plan('codex')],
    { wait: true, until: BACK },
    'every plan is used up',
  ],
  [
    'hard work with Claude hot',
    { size: 'hard' },
    [plan('antigravity'), plan('codex', 50), plan('claude', 71)],
    { runtime: 'codex', effort: 'high' },
    'a strong job: the first free plan in order',
  ],
  [
    'usual work, equal plans',
    {},
    [plan('codex', 40), plan('claude', 40)],
    { runtime: 'claude', model: 'sonnet', effort: 'high' },
    'the free plan with most room left',
  ],
  [
    'light work',
    { kind: 'research' },
    [plan('other', 40), plan('antigravity', 20)],
    { runtime: 'antigravity', model: 'gemini' },
    'the free plan with most room left',
  ],
  [
    'a review of work done on Claude',
    { kind: 'review', avoidRuntime: 'claude' },
    [plan('claude'), plan('codex')],
    { runtime: 'codex', effort: 'high' },
    'another plan than the one that did the work',
  ],
  [
    'the same with only Claude free',
    { kind: 'review', avoidRuntime: 'claude' },
    [plan('claude'), plan('codex', 95)],
    { runtime: 'claude', model: 'claude-opus-5-5', effort: 'medium' },
    'a strong job: the first free plan in order',
  ],
  [
    'a chat',
    { prefer: 'codex' },
    [plan('claude'), plan('codex', 60)],
    { runtime: 'codex', effort: 'medium' },
    "staying on the plan it's on",
  ],
  [
    'the manager',
    { isManager: true },
    [plan('codex'), plan('claude', 60)],
    { runtime: 'claude', model: 'claude-opus-5-5', effort: 'medium' },
    'the manager runs on Claude first',
  ],
  [
    'the manager with Claude hot',
    { isManager: true },
    [plan('claude', 95), plan('codex')],
    { runtime: 'codex', effort: 'high' },
    'a strong job: the first free plan in order',
  ],
  [
    'the manager with every plan hot',
    { isManager: true },
    [plan('claude', 95), plan('codex', 80)],
    { runtime: 'codex', effort: 'high' },
    'every plan is busy: the least used',
  ],
])('%s', (_, job, plans, where, why) => {
  const { tier, why: said, ...rest } = route(job, plans, NOW)
  // The tier is held against tierFor, so the rows needn't name it; its effect shows in the model
  // and effort they expect.
  expect([tier, said]).toEqual([tierFor(job), why])
  // What is left must match as a whole, so a wait without a known return fails if it carries a
  // time.
  expect(rest).toEqual(where)
})

test('plans by name', () => {
  expect([undefined, 'claude', 'codex', 'antigravity', 'goose'].map(planName)).toEqual([
    'Claude',
    'Claude',
    'ChatGPT',
    'Google AI',
    'goose',
  ])
  // Unlike planName, which hands back a name it doesn't know, this gives undefined for a service
  // without a runtime.
  expect(['claude', 'chatgpt', 'other'].map(runtimeOfService)).toEqual(['claude', 'codex', undefined])
})
