/*
 * Checks the figures that the home shows for a project and the order in which projects are listed.
 * Partial offices are laid over an empty one and summarized, first for what waits on the person,
 * then for work, cost and finished tasks. The last test goes from offices to times of activity to
 * an order, and checks that later activity leaves that order alone.
 */
import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import { task } from '../../../test/kit/task'
import { agent, lead } from '../../../test/kit/window'
import type { Project } from '../../shared/app/projects'
import type { AutopilotRun, Blocker } from '../../shared/planning/autopilot'
import { idleRun } from '../../shared/planning/run/runRules'
import type { OfficeState } from '../app/state/officeState'
import { emptyOffice } from '../app/state/officeState'
import { inHomeOrder, summarize, withNewlyKnown } from './summary'

const parked = card('a', { needsInput: { reason: 'asked', question: 'Which?', since: 1 } })
/**
 * A row can move this card to done or add a question to it, to show when a failed landing still
 * counts and that it counts once.
 */
const failed = card('b', { column: 'review', landError: { reason: '', detail: '', tries: 1, at: 1 } })
/**
 * The kind is "card" even for an account, so rows differ by id and by whether a card is named.
 */
const blocker = (id: string, cardId?: string): Blocker =>
  ({ id, kind: 'card', cardId, reason: '', unblocks: 0 }) as never
const run = (status: AutopilotRun['status'], ...blockers: readonly Blocker[]): AutopilotRun => ({
  ...idleRun,
  status,
  blockers,
})
const ask = { id: 'p', at: 1, agentId: 'ada', toolName: 'Bash', input: {} }

// Two drafts and one permission make 3. In the row with a plan, card c is done and drops out, and
// the blocker names card a, which the plan already counts, so 2 remain.
test.each<[string, Partial<OfficeState>, number]>([
  [
    'drafts and a step that waits',
    { tasks: [task('x', 'proposed'), task('y', 'proposed')], permissions: [ask] },
    3,
  ],
  [
    'a parked card that holds up the run too',
    { board: [parked], autopilot: run('running', blocker('a', 'a')) },
    1,
  ],
  ['an account that is signed out', { autopilot: run('waiting', blocker('account')) }, 1],
  [
    'a service that answers again by itself',
    { autopilot: run('paused', { ...blocker('account'), isUnreached: true }) },
    0,
  ],
  ['a blocker of a run that has ended', { autopilot: run('finished', blocker('account')) }, 0],
  ['a card that failed to land and asks', { board: [{ ...failed, needsInput: parked.needsInput }] }, 1],
  [
    'what the run leaves to the person, and a blocker of the same card',
    {
      board: [card('a'), card('b'), card('c', { column: 'done' })],
      autopilot: {
        ...run('waiting', blocker('a', 'a')),
        plan: ['a', 'b', 'c'].map(cardId => ({ cardId, sprintId: 's', tag: 'needs-you' })),
      },
    },
    2,
  ],
  [
    'a review that a teammate asks for',
    {
      board: [card('a', { column: 'review', reviewer: 'person:Ben' }), card('b', { column: 'review' })],
      myReviews: { userId: 'ben', people: [{ name: 'Ben', userId: 'ben' }] },
    },
    1,
  ],
  ['an ended failure to land', { board: [{ ...failed, column: 'done' }] }, 0],
])('what waits on the person: %s', (_, office, count) => {
  expect(summarize({ ...emptyOffice, ...office }).needsYou).toBe(count)
})

test('everyone’s work and spending counts, and only the project’s own agents show', () => {
  const checker = agent({
    id: 'c',
    name: 'C',
    role: '',
    builtIn: true,
    status: 'working',
    lastActiveAt: 9,
  })
  const office: OfficeState = {
    ...emptyOffice,
    agents: [{ ...lead, lastActiveAt: 3 }, checker],
    spendInAll: 3,
    tasks: [task('x', 'done'), task('y', 'running')],
    olderTasks: { old: ['lead', 'done'], gone: ['lead', 'declined'] },
  }
  // The built-in checker counts as working and supplies the latest activity, 9. Done is one
  // current task and one older one; the declined older task is left out.
  expect(summarize(office)).toMatchObject({ working: 1, running: 1, done: 2, cost: 3, lastActive: 9 })
  expect(summarize(office).agents.map(({ id }) => id)).toEqual(['lead'])
  // The same office must give the same object, not just an equal one, so that a summary isn't
  // worked out twice.
  expect(summarize(office)).toBe(summarize(office))
  expect(summarize(undefined)).toEqual({ agents: [], working: 0, needsYou: 0, running: 0, done: 0, cost: 0 })
})

test('finished work that waits for the person’s yes needs them, and is done once they gave it', () => {
  // The task is done in both cases. Only the card's column moves the job from what needs the
  // person to what is done.
  const summary = (column: 'review' | 'done') => {
    const board = [card('a', { column, taskId: 't' })]
    return summarize({
      ...emptyOffice,
      board,
      tasks: [task('t', 'done')],
      myReviews: { people: [], alone: true },
    })
  }
  expect(summary('review')).toMatchObject({ needsYou: 1, done: 0 })
  expect(summary('done')).toMatchObject({ needsYou: 0, done: 1 })
})

test('pinned projects come first in their order, then those where something happened last as the page opened', () => {
  const activeAt = (at?: number): OfficeState => ({ ...emptyOffice, agents: [{ ...lead, lastActiveAt: at }] })
  const project = (id: string, pinned?: true): Project => ({ id, name: id, folder: '', pinned })
  const projects = [
    project('new'),
    project('old'),
    project('quiet', true),
    project('late'),
    project('busy', true),
  ]
  // The project "new" has no office and "quiet" has one without a time. Both rank as 0, but
  // "quiet" is pinned and so stays ahead.
  const offices = { old: activeAt(1), late: activeAt(2), busy: activeAt(3), quiet: activeAt() }
  const opened = withNewlyKnown({}, offices)
  // The pinned ones keep their listed order although "busy" was active and "quiet" wasn't. The
  // others go by time: late 2, old 1, new 0.
  expect(inHomeOrder(projects, opened).map(({ id }) => id)).toEqual(['quiet', 'busy', 'late', 'old', 'new'])
  // A time already known isn't replaced, even by a later one, and with nothing to add the same
  // object comes back. This keeps the cards from changing places while the page is open.
  expect(withNewlyKnown(opened, { ...offices, old: activeAt(9) })).toBe(opened)
})
