/*
 * Takes rhythms as a manager may write them through tidyRhythm, then checks the wording and the
 * next due time of the result together. A second table checks how rhythmText shortens titles.
 */
import { expect, test } from 'vitest'
import { nextSlot, rhythmLine, tidyRhythm, rhythmText } from './rhythms'

/**
 * Without a zone the string is read as local time, as nextSlot counts its hours, so the rows hold
 * in any time zone.
 */
const at = (time: string): number => new Date(`2026-${time}`).getTime()

// The 1st of June 2026 is a Monday.
test.each<[Parameters<typeof tidyRhythm>[0], string, string, string]>([
  [{ every: 'weekday' }, 'Every weekday', '06-01T08:00', '06-01T09:00'],
  [{ every: 'weekday' }, 'Every weekday', '06-01T09:00', '06-02T09:00'],
  [{ every: 'weekday' }, 'Every weekday', '06-05T10:00', '06-08T09:00'],
  [{ every: ' Day ', days: ['mon'] }, 'Every day', '06-05T10:00', '06-06T09:00'],
  [{ every: 'month' }, 'Once a month', '06-01T08:30', '06-01T09:00'],
  [{ every: 'month' }, 'Once a month', '01-31T09:00', '02-01T09:00'],
  [{ every: 'week', times: 0.2 }, 'Every Monday', '06-01T09:00', '06-08T09:00'],
  [{ every: 'week', times: 2 }, 'Mondays and Thursdays', '06-01T09:00', '06-04T09:00'],
  [{ every: 'week', times: 9 }, 'Every weekday', '06-05T09:00', '06-08T09:00'],
  [{ every: 'week', days: ['Tues', 'th'] }, 'Every Tuesday', '06-02T10:00', '06-09T09:00'],
  [{ every: 'week', days: ['sat', 'Sunday', 'sat'] }, 'Sundays and Saturdays', '06-01T09:00', '06-06T09:00'],
])('%o reads "%s", and from %s is due at %s', (written, line, from, due) => {
  // Times of 0.2 becomes 1 here, so Monday; from Monday 09:00 exactly, that slot is not later, and
  // the 8th comes next.
  const rhythm = tidyRhythm(written) ?? expect.unreachable()
  expect([rhythmLine(rhythm), nextSlot(rhythm, at(from))]).toEqual([line, at(due)])
})

// Asides come off the end one by one, even unclosed; a title that is nothing but an aside stays
// whole.
test.each([
  ['Updates: (send by 5pm) [draft', 'Every day · Updates'],
  ['(to be named)', 'Every day · (to be named)'],
  ['Post (short) online', 'Every day · Post (short) online'],
])('a standing job called %j', (title, line) =>
  expect(rhythmText({ every: 'day', id: 'r', title, brief: '', hireId: 'ada', nextAt: 1 })).toBe(line),
)
