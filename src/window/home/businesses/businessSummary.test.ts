/*
 * Checks the short lines, day words, greeting and totals that the home shows for businesses. The
 * table of offices goes through linesOf, which fills in a small office, asks for its summary at a
 * fixed time and flattens the lines to plain strings. Expected lists are compared whole, so they
 * pin the order of the lines and the cap on their number as well as the wording. The remaining
 * tests cover how long a summary is reused and the edges of the wording functions.
 */
import { expect, test } from 'vitest'
import { hire, team } from '../../../../test/window/focused/teamsOffice'
import { card } from '../../../../test/kit/card'
import { task } from '../../../../test/kit/task'
import { lead } from '../../../../test/kit/window'
import { HOUR } from '../../../shared/basics/durations'
import type { ChangelogEntry } from '../../../shared/board/changelog'
import type { Routine } from '../../../shared/focused/business'
import type { OfficeState } from '../../app/state/officeState'
import { emptyOffice } from '../../app/state/officeState'
import type { BusinessLine } from './businessSummary'
import { businessSummary, dayWord, greeting, summaryLine } from './businessSummary'

/**
 * Thursday, 5 March 2026, nine in the morning local time, as months count from 0. The weekday
 * names expected below depend on this date.
 */
const NOW = new Date(2026, 2, 5, 9).getTime()
const onDay = (day: number, hour = 9): number => new Date(2026, 2, day, hour).getTime()

/**
 * The time is part of the id, so two jobs with one title are still two entries.
 */
const finished = (title: string, at = NOW): ChangelogEntry => ({
  id: `${title}${at}`,
  at,
  kind: 'finished',
  agentId: 'ada',
  cardTitle: title,
  summary: '',
})
const routine = (title: string, nextAt: number, paused?: true): Routine => ({
  id: title,
  title,
  brief: '',
  every: 'week',
  hireId: 'ada',
  nextAt,
  paused,
})
const asks = (id: string) =>
  card(id, { column: 'doing', taskId: id, needsInput: { reason: 'asked', question: '?', since: 1 } })

/**
 * A need carries a whole item instead of a text, so its kind has to do here. A table row thus
 * checks how many needs show, not which.
 */
const words = (line: BusinessLine): string => {
  if (line.kind === 'needs') return 'needs'
  return line.kind === 'working' ? `${line.name}: ${line.what}` : line.text
}
/**
 * The fields of a row come last and replace those of the base office, which has a manager and two
 * hires.
 */
const linesOf = (office: Partial<OfficeState>): readonly string[] =>
  businessSummary(
    { ...emptyOffice, agents: [lead, hire('Ada', 'x'), hire('Ben', 'x')], ...office },
    NOW,
  ).lines.map(words)

// In the row of ended jobs, newest first gives A, B, A, C; the second A falls away, two titles
// show and one is left over, while Old ended the day before. Among the standing jobs the paused
// one has the earliest time and is still passed over, and "(Mond" goes although its bracket was
// cut off.
test.each<[string, Partial<OfficeState>, readonly string[]]>([
  ['nothing', {}, ['All caught up']],
  [
    "the week's plan",
    { week: { id: 'w', status: 'open', rows: [], choices: [], createdAt: NOW } },
    ["Juno's plan is ready"],
  ],
  [
    'jobs that ended today, one of them twice, and one yesterday',
    {
      changelog: [
        finished('Old', onDay(4, 23)),
        finished('A'),
        finished('B', NOW + 1),
        finished('A', NOW + 2),
        finished('C', NOW - 1),
      ],
    },
    ['All caught up', 'Finished today: “A”, “B” and 1 more'],
  ],
  [
    'a job that ended and waits for the owner’s yes',
    {
      board: [card('w', { column: 'review', taskId: 'w' })],
      tasks: [task('w', 'done')],
      myReviews: { people: [], alone: true },
      changelog: [finished('A'), { ...finished('W'), cardId: 'w' }],
    },
    ['needs', 'Finished today: “A”'],
  ],
  [
    'standing jobs',
    {
      areas: [
        team('x', { routines: [routine('Paused', 1, true), routine('Later', onDay(9))] }),
        team('y', { routines: [routine('Newsletter (Mond', onDay(6))] }),
      ],
    },
    ['All caught up', 'Next: Newsletter, tomorrow'],
  ],
  [
    'a check that waits for tomorrow',
    {
      dailyBudget: 5,
      spendToday: 5,
      board: [
        card('w', {
          column: 'review',
          taskId: 'w',
          review: { verdict: 'running', by: 'ada', notes: '', at: 1 },
        }),
      ],
      tasks: [task('w', 'done', { agentId: 'ben' })],
    },
    ['needs'],
  ],
  [
    'more than there is room for',
    {
      board: [
        ...['a', 'b', 'c', 'd'].map(asks),
        card('w', { title: 'Letter', column: 'doing', taskId: 'w', assignee: 'ben' }),
      ],
      tasks: [...['a', 'b', 'c', 'd'].map(id => task(id, 'input')), task('w', 'running', { agentId: 'ben' })],
      changelog: [finished('A')],
      areas: [team('x', { routines: [routine('Next', NOW)] })],
    },
    ['needs', 'needs', 'needs', 'and 1 more that needs you', 'Ben: Letter'],
  ],
])('the lines of a business with %s', (_, office, lines) => {
  // The fullest row would make seven lines: three needs, the rest of them, Ben's work, the
  // finished job and the next one. The cap of five drops the last two.
  expect(linesOf(office)).toEqual(lines)
})

test('a summary holds until its office changes or the day ends', () => {
  const office: OfficeState = { ...emptyOffice, changelog: [finished('A')] }
  const summary = businessSummary(office, NOW)
  // Compared by identity: an hour later the very same object must come back. The next day "A" no
  // longer counts as finished today, so the summary has to be made anew.
  expect(businessSummary(office, NOW + HOUR)).toBe(summary)
  expect(businessSummary(office, onDay(6)).lines.map(words)).toEqual(['All caught up'])
  expect(businessSummary(undefined, NOW)).toMatchObject({ hires: 0, lines: [] })
})

// Six days ahead, the 11th, still gets a weekday. The 12th is a Thursday like today, so its name
// would mislead and the date is used. Something overdue, such as the 4th, counts as today.
test.each([
  [onDay(4), 'today'],
  [onDay(5, 23), 'today'],
  [onDay(6, 0), 'tomorrow'],
  [onDay(7), 'Saturday'],
  [onDay(11), 'Wednesday'],
  [onDay(12), 'Mar 12'],
  [onDay(25), 'Mar 25'],
])('the day of a job is said as people do (%#)', (at, word) => {
  expect(dayWord(at, NOW)).toBe(word)
})

test.each([
  [0, 'Good morning'],
  [11, 'Good morning'],
  [12, 'Good afternoon'],
  [17, 'Good afternoon'],
  [18, 'Good evening'],
])('at %i the owner hears %s', (hour, words) => {
  expect(greeting(hour)).toBe(words)
})

// Pairs of things waiting and people working, one for each business. A single quiet business
// doesn't get "All quiet"; two do.
test.each([
  [[[0, 0]], 'Nothing needs you'],
  [
    [
      [0, 0],
      [0, 0],
    ],
    'Nothing needs you · All quiet',
  ],
  [
    [
      [1, 0],
      [0, 1],
    ],
    '1 thing needs you · 1 person working',
  ],
  [
    [
      [2, 0],
      [0, 0],
    ],
    '2 things need you',
  ],
  [
    [
      [4, 2],
      [1, 0],
    ],
    '5 things need you · 2 people working',
  ],
])('businesses with %j read “%s”', (businesses, line) => {
  expect(summaryLine(businesses.map(([waiting = 0, working = 0]) => ({ waiting, working })))).toBe(line)
})
