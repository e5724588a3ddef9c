/** How often a standing job comes back, and when it is due next. */
import { DAY } from '../basics/durations'
import { unique } from '../basics/lists'
import type { Timestamp } from '../basics/timestamp'
import { andList, dotted } from '../basics/words'
import { DAY_IDS, type Rhythm, type Routine } from './business'

const DAY_NAMES = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'] as const

export const EVERY = ['day', 'weekday', 'week', 'month'] as const

/** A standing job comes due at this hour of its day, where this computer is. */
const SLOT_HOUR = 9

const WEEKDAYS = [1, 2, 3, 4, 5]

/** The days for one to four times a week, spread over it. */
const SPREAD = [[1], [1, 4], [1, 3, 5], [1, 2, 4, 5]]

/** "Mon", "monday": 0 for Sunday, and -1 for what is no day. */
const dayIndex = (day: string): number => DAY_IDS.findIndex(id => day.trim().toLowerCase().startsWith(id))

type Written = { readonly every: string; readonly days?: readonly string[]; readonly times?: number }

/** A rhythm from what the manager wrote; nothing when that is none. */
export const tidyRhythm = (written: Written | undefined): Rhythm | undefined => {
  const every = EVERY.find(known => known === written?.every.trim().toLowerCase())
  if (!written || !every) return undefined
  const days = (written.days ?? []).flatMap(day => DAY_IDS[dayIndex(day)] ?? [])
  const { times = 0 } = written
  return {
    every,
    ...(days.length && { days }),
    ...(times > 0 && { times: Math.min(Math.max(Math.round(times), 1), 7) }),
  }
}

/** The days of the week that a rhythm runs on; nothing where they don't matter. */
const rhythmDays = ({ every, days = [], times = 1 }: Rhythm): readonly number[] | undefined => {
  if (every === 'day' || every === 'month') return undefined
  if (every === 'weekday') return WEEKDAYS
  const named = unique(days.map(dayIndex)).filter(day => day >= 0)
  if (named.length) return named.toSorted((a, b) => a - b)
  return SPREAD[Math.max(Math.round(times), 1) - 1] ?? WEEKDAYS
}

/** "Every weekday", "Mondays and Thursdays". */
export const rhythmLine = (rhythm: Rhythm): string => {
  const days = rhythmDays(rhythm)
  if (!days) return rhythm.every === 'month' ? 'Once a month' : 'Every day'
  if (days.join() === WEEKDAYS.join()) return 'Every weekday'
  const names = days.flatMap(day => DAY_NAMES[day] ?? [])
  return names.length === 1 ? `Every ${names.join()}` : andList(names.map(name => `${name}s`))
}

/** The first slot after a moment. It is counted in the calendar, so it keeps its hour when the clocks change. */
export const nextSlot = (rhythm: Rhythm, after: Timestamp): Timestamp => {
  const from = new Date(after)
  const [year, month, date] = [from.getFullYear(), from.getMonth(), from.getDate()]
  const days = rhythmDays(rhythm)
  const slots =
    rhythm.every === 'month'
      ? [month, month + 1].map(each => new Date(year, each, 1, SLOT_HOUR))
      : Array.from({ length: 8 }, (_, ahead) => new Date(year, month, date + ahead, SLOT_HOUR))
  const slot = slots.find(each => each.getTime() > after && (!days || days.includes(each.getDay())))
  return slot?.getTime() ?? after + 7 * DAY
}

/** A standing job in a line: "Every Thursday · Client updates (send by 5pm) · Paused". */
export const routineLine = (routine: Routine, title = routine.title.trim()): string =>
  dotted(rhythmLine(routine), title, routine.paused && 'Paused')

/** The same where room is short: without the asides at the end of its title. */
export const rhythmText = (routine: Routine): string =>
  routineLine(routine, withoutAsides(routine.title.trim()) || undefined)

const withoutAsides = (title: string): string => {
  const shorter = title.replace(/[([][^()[\]]*[)\]]?$/, '').replace(/[\s([:·,-]+$/, '')
  return shorter === title ? title : withoutAsides(shorter)
}
