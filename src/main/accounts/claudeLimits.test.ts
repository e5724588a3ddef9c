import { expect, test } from 'vitest'
import { planLimits, usageLimitReset } from './claudeLimits'

const at = (day: number, hour: number, minute = 0): number => new Date(2025, 2, day, hour, minute).getTime()

test.each<[string, number | undefined]>([
  ['Claude AI usage limit reached|1741000000', 1_741_000_000_000],
  ['Claude AI usage limit reached|1741000000123', 1_741_000_000_123],
  ["You've hit your session limit · resets 5:30am", at(2, 5, 30)],
  ["You've hit your 5-hour limit · resets 5:30 pm", at(1, 17, 30)],
  ['Daily limit. Try again at 12am', at(2, 0)],
  ['Daily limit. Try again at 11:30', at(2, 11, 30)],
  // It names no seconds, and may not be over yet.
  ['Daily limit. Try again at 12pm', at(1, 12, 1)],
  ['Weekly limit hit, resets 17:05', at(1, 17, 5)],
  ["You've hit your usage limit. Try again at Mar 3rd, 2025 10:57 PM.", at(3, 22, 57)],
  ["You've hit your usage limit. Try again at Jan 1st, 2026 9:05 AM.", new Date(2026, 0, 1, 9, 5).getTime()],
  ["You've hit your weekly limit · resets Mar 8, 5am", at(8, 5)],
  ["You've hit your weekly limit · resets Jan 2 at 5am", new Date(2026, 0, 2, 5).getTime()],
  ['Usage limit', at(1, 13)],
  ['API Error: 429 rate limited', undefined],
])('at noon, “%s” ends at %s', (text, until) => {
  expect(usageLimitReset(text, at(1, 12))).toBe(until)
})

test('a plan is read with its limits, and an API key has none', () => {
  const used = { utilization: 40, resets_at: '2025-03-01T17:00:00Z' }
  const answer = {
    rate_limits_available: true,
    subscription_type: 'max',
    rate_limits: {
      seven_day: { utilization: 7, resets_at: null },
      five_hour: used,
      seven_day_opus: { utilization: null, resets_at: null },
      model_scoped: [{ display_name: 'Fable', utilization: 90, resets_at: null }],
    },
  }
  expect(planLimits(answer, 5)).toEqual({
    subscription: 'max',
    at: 5,
    windows: [
      { id: 'five_hour', label: '5-hour', utilization: 40, resetsAt: used.resets_at },
      { id: 'seven_day', label: 'Weekly', utilization: 7 },
      { id: 'model:Fable', label: 'Weekly (Fable)', utilization: 90 },
    ],
  })
  expect(planLimits({ ...answer, rate_limits_available: false })).toBeUndefined()
})
