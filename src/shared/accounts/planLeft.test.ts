/*
 * Checks the texts that tell how much of a plan is left, from a single limit's label up to the
 * line that sums up all plans, and the model picker's label. The helpers build limits and plans
 * around one fixed moment, which is passed in as the present. That moment is set in local time, as
 * the expected clock times are.
 */
import { expect, test } from 'vitest'
import { DAY, HOUR, MINUTE } from '../basics/durations'
import type { LimitWindow, PlanLimit } from './accounts'
import { modelChoice } from './modelNames'
import { backText, calmPlanLeft, cleanLabel, planLeftText } from './planLeft'
import { resetsIn } from './planUsage'

/** A Friday. */
const NOW = new Date(2026, 11, 11, 16, 0).getTime()
/**
 * A time so many milliseconds from `NOW`, as the string that `resetsAt` holds; a negative number
 * gives a reset that has passed.
 */
const iso = (ms: number) => new Date(NOW + ms).toISOString()
/**
 * The label doubles as the id unless `more` brings another, since some phrases depend on the id
 * alone.
 */
const limit = (label: string, utilization: number, more?: Partial<LimitWindow>): LimitWindow => ({
  id: label,
  label,
  utilization,
  ...more,
})
/**
 * Takes what is left, not what is used: 60 becomes a weekly limit with a utilization of 40.
 * Without a number the plan reports no limits. `more` comes last, so its `windows` replace the
 * ones made here.
 */
const plan = (service: string, left?: number, more?: Partial<PlanLimit>): PlanLimit => ({
  runtime: service,
  service,
  windows: left === undefined ? [] : [limit('Weekly', 100 - left)],
  ...more,
})

// The last label would be empty once its brackets are gone, so it stays whole.
test.each([
  ['Antigravity · 5-hour', '5-hour'],
  ['Claude and GPT models · Weekly', 'Weekly'],
  ['Weekly (Opus)', 'Weekly'],
  ['(Opus)', '(Opus)'],
])('%s is shown as %s', (label, clean) => expect(cleanLabel(label)).toBe(clean))

test.each<[readonly LimitWindow[], string]>([
  [[limit('5-hour', 12), limit('Weekly', 40), limit('Weekly (Opus)', 90)], '60% left this week'],
  [[limit('Monthly', 37.5), limit('Opus', 90, { id: 'model:opus' })], '63% left this month'],
  [[limit('Weekly (Opus)', 10), limit('Weekly (Sonnet)', 104)], '0% left this week'],
  [[limit('Weekly', 99, { resetsAt: iso(-1) }), limit('Images', 5)], '95% left for images'],
  [[limit('Session', -3, { id: 'five_hour' })], '100% left in this 5-hour window'],
])('the limit with the least left speaks for a plan: %#', (windows, left) =>
  expect(planLeftText({ windows }, NOW)?.left).toBe(left),
)

test('a time is as short as its distance allows', () => {
  expect([51 * MINUTE, 17 * HOUR, 6 * DAY, -DAY].map(ms => backText(NOW + ms, NOW))).toEqual([
    '4:51 pm',
    'Sat 9:00 am',
    'Dec 17',
    'Dec 10',
  ])
  // 60 hours are 2.5 days, which round up to 3, while one minute short of 48 hours is still told
  // in hours.
  expect([48 * HOUR - MINUTE, 60 * HOUR, 1000, -1].map(ms => resetsIn(iso(ms), NOW))).toEqual([
    'resets in 47h 59m',
    'resets in 3 days',
    'resets in 0m',
    'resets soon',
  ])
})

const BILLED = { billed: true }
const OUT = { outUntil: NOW + 3 * HOUR }

// The main plan speaks, Claude if no service is given, until another has under 25% left: 30 leaves
// Claude's 60 in place, 20 doesn't. Plans that are used up drop out, and once all are, the
// earliest return counts.
test.each<[readonly PlanLimit[], string | undefined, string, string]>([
  [[], undefined, 'Plan connected', 'ok'],
  [[plan('claude')], undefined, 'Plan connected', 'ok'],
  [[plan('claude', undefined, BILLED)], undefined, 'Pay as you go', 'ok'],
  [[plan('claude', undefined, BILLED), plan('google')], undefined, 'Plan connected', 'ok'],
  [[plan('claude', 60), plan('chatgpt', 30)], undefined, 'Plan left: 60%', 'ok'],
  [[plan('claude', 60), plan('chatgpt', 20)], undefined, 'Plan left: 20%', 'low'],
  [[plan('claude', 60), plan('chatgpt', 8)], undefined, 'Plan left: 8%', 'out'],
  [[plan('claude', 70), plan('chatgpt', 50)], 'chatgpt', 'Plan left: 50%', 'ok'],
  [[plan('claude', 0, OUT), plan('chatgpt', 50)], undefined, 'Plan left: 50%', 'ok'],
  [
    [plan('claude', 0, { outUntil: NOW + DAY }), plan('google', 0, OUT)],
    undefined,
    'Plan used up until 7:00 pm',
    'out',
  ],
  [[plan('chatgpt', 50, { refusedUntil: NOW + 1 })], undefined, "Plan can't take work", 'out'],
])('all plans in one line: %#', (plans, service, text, tone) =>
  expect(calmPlanLeft(plans, service ? { service, windows: [], at: 0 } : null, true, NOW)).toMatchObject({
    text,
    tone,
  }),
)

test('each plan has its row', () => {
  // These replace the used-up limit that the 0 below would make, so Claude's row says 62%.
  const windows = [limit('Weekly', 38, { resetsAt: iso(51 * MINUTE) })]
  expect(
    calmPlanLeft(
      [
        plan('claude', 0, { windows }),
        plan('chatgpt', 0, OUT),
        plan('google'),
        plan('claude', undefined, BILLED),
      ],
      null,
      true,
      NOW,
    ).rows,
  ).toEqual([
    'Claude: 62% left this week · resets 4:51 pm',
    'ChatGPT: used up until 7:00 pm',
    'Google: connected',
    'Claude: pay as you go',
  ])
})

test.each([
  [{}, 'Model'],
  [{ model: 'haiku' }, 'Haiku'],
  [{ model: 'gpt-5' }, 'gpt-5'],
  [{ appliedModel: 'claude-sonnet-4-5-20250929' }, 'Sonnet 4.5'],
])('before the account has models, %o is named %s', (agent, label) =>
  expect(modelChoice(agent).label).toBe(label),
)
