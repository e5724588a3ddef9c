/*
 * Pins down which cards each filter lets through, against one small office whose cards differ in
 * sprint, person and state. The first two tests run shownCards and compare the ids in board order.
 * The others cover the helpers around it: filtersWith for a card just made, filterChoices with
 * filtersInForce for choices that are gone, and showsReview.
 */
import { expect, test } from 'vitest'
import { card } from '../../../../test/kit/card'
import { task } from '../../../../test/kit/task'
import { agent } from '../../../../test/kit/window'
import type { CardWait } from '../../../shared/board/board'
import { emptyOffice } from '../../app/state/officeState'
import { showsReview } from '../cardChoices'
import type { Filters } from './filters'
import { filterChoices, filtersInForce, filtersWith, NO_FILTERS, shownCards } from './filters'

/**
 * A wait on one other card. Whether the waiting card counts as waiting or blocked depends on the
 * state of the card named here, so the fixtures below differ only in that id.
 */
const waitOn = (id: string): CardWait => ({ on: [id], reason: '', label: '', kind: 'parked', since: 1 })

/**
 * The goal is 41 letters, one more than a label shows whole. Task “t” is only queued, yet “runs”
 * is expected under “running”. “waits” is held up by that card and “stuck” by one that needs an
 * answer, while “behind” has a blocker but no wait.
 */
const office = {
  ...emptyOffice,
  sprints: [
    { id: 's', goal: 'g'.repeat(41), status: 'active', createdAt: 1, cardIds: [], burndown: [] } as const,
  ],
  tasks: [task('t', 'queued')],
  board: [
    card('later', { column: 'backlog', sprintId: 'other', assignee: 'me' }),
    card('runs', { sprintId: 's', taskId: 't', assignee: 'ada', owner: 'me' }),
    card('asks', { sprintId: 'other', needsInput: { reason: 'asked', question: '?', since: 1 } }),
    card('waits', { waiting: waitOn('runs'), blockedBy: ['runs'] }),
    card('stuck', { waiting: waitOn('asks') }),
    card('behind', { blockedBy: ['runs'] }),
  ],
}

// Each row changes NO_FILTERS only where it says. “later” belongs to another sprint but passes for
// “s” because it is in Backlog. “runs” passes for “me” through its owner, though its assignee is
// “ada”.
test.each<[Partial<Filters>, string]>([
  [{ sprint: 's' }, 'later runs waits stuck behind'],
  [{ sprint: 's', onlySprint: true }, 'later runs'],
  [{ sprint: 'none' }, 'waits stuck behind'],
  [{ who: 'me' }, 'later runs'],
  [{ who: 'me', status: 'running' }, 'runs'],
  [{ status: 'input' }, 'asks'],
  [{ status: 'waiting' }, 'waits'],
  [{ status: 'blocked' }, 'stuck behind'],
  [{ status: 'mine' }, ''],
])('the cards that pass %j', (filters, ids) => {
  const shown = shownCards(office, { ...NO_FILTERS, ...filters })
  expect(shown.map(({ id }) => id).join(' ')).toBe(ids)
})

test('every card whose badge says so passes “Needs you”', () => {
  // Three cards need the person for different reasons: an agent's question, a failed landing and a
  // review. “works” and “checked” are there to be left out.
  const board = [
    card('in chat', { column: 'doing', taskId: 'asked' }),
    card('works', { column: 'doing', taskId: 't' }),
    card('unmerged', { column: 'review', landError: { reason: 'No', detail: '', tries: 1, at: 1 } }),
    card('mine', { column: 'review', reviewer: 'person:Ana' }),
    card('checked', { column: 'review', reviewer: 'agent' }),
  ]
  const waiting = {
    ...office,
    board,
    tasks: [...office.tasks, task('asked', 'running')],
    agents: [agent({ id: 'ada', name: 'Ada', role: '', status: 'needs_you' })],
    myReviews: { people: [], alone: true },
  }
  const shown = shownCards(waiting, { ...NO_FILTERS, status: 'input' })
  expect(shown.map(({ id }) => id)).toEqual(['in chat', 'unmerged', 'mine'])
})

test('a new card lifts only the filters that would hide it', () => {
  const filters: Filters = { who: 'ada', sprint: 's', onlySprint: true, status: 'running' }
  // The first card fits who and sprint, so only the status is lifted. The second has no sprint,
  // which the sprint filter allows once onlySprint is off. The third is in another sprint, so the
  // sprint goes too.
  expect([
    filtersWith({ column: 'todo', sprintId: 's', assignee: 'ada' }, filters),
    filtersWith({ column: 'todo' }, filters),
    filtersWith({ column: 'todo', sprintId: 'other', assignee: 'ada' }, filters),
  ]).toEqual([
    { ...filters, status: 'all' },
    { who: 'all', sprint: 's', onlySprint: false, status: 'all' },
    { who: 'ada', sprint: 'all', onlySprint: false, status: 'all' },
  ])
})

test('a choice that the project lacks counts as all', () => {
  // Without settings and with review off, “review” isn't offered, so all three of the stale values
  // below fall back to “all”.
  const choices = filterChoices(office, undefined, false)
  expect(choices.sprint.at(-1)?.label).toBe(`● ${'g'.repeat(40)}…`)
  expect(
    filtersInForce({ who: 'gone', sprint: 'theirs', status: 'review', onlySprint: false }, choices),
  ).toEqual(NO_FILTERS)
})

test('to turn reviews off hides no card', () => {
  const off = { reviewMode: 'off' } as const
  // Off hides the column only while no card is in it, and settings that are undefined count as on.
  expect([
    showsReview(off, []),
    showsReview(off, [card('a', { column: 'review' })]),
    showsReview(undefined, []),
  ]).toEqual([false, true, true])
})
