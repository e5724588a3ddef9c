/** What Claude says of the person's plan: how much of it is used, and when a limit that was hit starts over. */
import type { SDKControlGetUsageResponse } from '@anthropic-ai/claude-agent-sdk'
import type { AccountLimits, LimitWindow } from '../../shared/accounts/accounts'
import { HOUR, MINUTE } from '../../shared/basics/durations'
import type { Timestamp } from '../../shared/basics/timestamp'

/** The limits in a session's answer on its usage; nothing when it has none, as with an API key. */
export const planLimits = (
  { rate_limits_available: available, rate_limits: limits, subscription_type: plan }: UsageAnswer,
  now: Timestamp = Date.now(),
): AccountLimits | undefined => {
  if (!available || !limits) return undefined
  const windows = WINDOWS.flatMap(([id, label]) => windowOf(id, label, limits[id]))
  const ofModels = (limits.model_scoped ?? []).flatMap(limit =>
    windowOf(`model:${limit.display_name}`, `Weekly (${limit.display_name})`, limit),
  )
  return { subscription: plan ?? undefined, windows: [...windows, ...ofModels], at: now }
}

type UsageAnswer = Pick<
  SDKControlGetUsageResponse,
  'rate_limits_available' | 'rate_limits' | 'subscription_type'
>

const WINDOWS = [
  ['five_hour', '5-hour'],
  ['seven_day', 'Weekly'],
  ['seven_day_opus', 'Weekly (Opus)'],
  ['seven_day_sonnet', 'Weekly (Sonnet)'],
  ['seven_day_oauth_apps', 'Weekly (apps)'],
] as const

const windowOf = (
  id: string,
  label: string,
  used: { readonly utilization: number | null; readonly resets_at: string | null } | null | undefined,
): readonly LimitWindow[] =>
  used && used.utilization !== null
    ? [{ id, label, utilization: used.utilization, resetsAt: used.resets_at ?? undefined }]
    : []

/** When the usage limit that an error text tells of starts over; nothing when it tells of none. */
export const usageLimitReset = (text: string, now: Timestamp = Date.now()): Timestamp | undefined => {
  if (!/(?:usage|session|weekly|daily|\d-hour)\s+limit|limit (?:reached|hit)/i.test(text)) return undefined
  const time = /\|(\d{10,13})\b/.exec(text)?.[1]
  if (time) return time.length > 10 ? Number(time) : Number(time) * 1000
  const moment = MOMENT.exec(text)?.groups
  return moment ? timeOf(moment, now) : now + HOUR
}

const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']

/** "resets 5:30am", "Try again at Dec 31st, 2026 10:57 PM": the day stands there only when it is another one. */
const MOMENT = new RegExp(
  [
    String.raw`\b(?:resets?|try again)\s+(?:(?:at|on)\s+)?`,
    String.raw`(?:(?<month>${MONTHS.join('|')})[a-z]*\s+(?<day>\d{1,2})(?:st|nd|rd|th)?,?\s+`,
    String.raw`(?:(?<year>\d{4}),?\s+)?(?:at\s+)?)?`,
    String.raw`(?<hour>\d{1,2})(?!\d)(?::(?<minute>\d\d))?\s*(?<half>[ap]m)?`,
  ].join(''),
  'i',
)

/** A clock time leaves out the seconds, so a limit holds a little longer than it says. */
const JUST_PASSED_MS = 10 * MINUTE

/** The next time that a clock, or a calendar, shows this; soon, when it has just shown it. */
const timeOf = (shown: Readonly<Record<string, string | undefined>>, now: Timestamp): Timestamp => {
  const { month, day, year, hour, minute = '0', half } = shown
  const isAfternoon = half?.toLowerCase() === 'pm'
  const hours = half ? (Number(hour) % 12) + (isAfternoon ? 12 : 0) : Number(hour) % 24
  const time = new Date(now)
  if (month) time.setMonth(MONTHS.indexOf(month.toLowerCase()), Number(day))
  if (year) time.setFullYear(Number(year))
  time.setHours(hours, Number(minute), 0, 0)
  if (time.getTime() > now) return time.getTime()
  if (now - time.getTime() < JUST_PASSED_MS) return now + MINUTE
  if (!month) return time.setDate(time.getDate() + 1)
  return year ? time.getTime() : time.setFullYear(time.getFullYear() + 1)
}
