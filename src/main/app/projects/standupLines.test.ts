/*
 * Checks the wording of a project's stand-up and the decision whether a daily one is due. Both
 * tables build their projects from an empty one without news, so a row names just the fields that
 * matter to it. No clock or file is involved, as the times are passed in.
 */
import { expect, test } from 'vitest'
import type { StandupProject } from '../../../shared/channels/board'
import { shouldAutoStandup, standupLines, summarize } from './standupLines'

const project = (fields: Partial<StandupProject>): StandupProject => ({
  projectId: 'p',
  name: 'P',
  done: [],
  doing: [],
  blocked: [],
  spendToday: 0,
  ...fields,
})
const sprint = { goal: 'Launch', spent: 1.2, left: 2, total: 7 }

// A sprint and spending alone give no text. Spending of 0.004 is below the limit of 0.01 and gets
// no line, while 0.01 itself does.
test.each<[Partial<StandupProject>, string]>([
  [{ sprint, spendToday: 3 }, ''],
  [{ done: ['A', 'B'], spendToday: 0.004 }, 'Done: “A” and “B”.'],
  [{ done: ['A', 'B', 'C'], spendToday: 0.01 }, 'Done: “A”, “B” and “C”.\nSpent $0.01 today.'],
  [
    {
      doing: [
        { title: 'A', who: 'Ada', now: 'Reading files' },
        { title: 'B', who: 'nobody' },
      ],
      sprint,
    },
    'In progress: “A” (Ada, reading files) and “B” (nobody).\nSprint “Launch”: 2 of 7 cards left, $1.20 spent.',
  ],
  [
    { blocked: [{ title: 'A', why: 'waiting on B' }], sprint: { ...sprint, budget: 3 } },
    'Blocked: “A” (waiting on B).\nSprint “Launch”: 2 of 7 cards left, $1.20 of $3.00 spent.',
  ],
])('the lines of %j', (fields, lines) => {
  expect(standupLines(project(fields))).toBe(lines)
  expect(summarize([project(fields)])).toEqual(lines ? { p: lines } : {})
})

/**
 * Built from local time, because days are compared by the local calendar: 23:50 on the 4th is just
 * 20 minutes before 0:10 on the 5th, yet counts as yesterday.
 */
const at = (day: number, hour: number, minute = 0): number => new Date(2026, 2, day, hour, minute).getTime()
const news = [project({}), project({ done: ['A'] })]

test.each([
  ['none was written yet', true, undefined, news, true],
  ['one was written shortly before midnight', true, at(4, 23, 50), news, true],
  ['one was written today', true, at(5, 0, 1), news, false],
  ['the option is off', false, undefined, news, false],
  ['nothing moved', true, undefined, [project({ sprint, spendToday: 5 })], false],
])('the daily stand-up when %s', (_, enabled, lastAt, projects, due) => {
  expect(shouldAutoStandup({ enabled, lastAt, now: at(5, 0, 10), projects })).toBe(due)
})
