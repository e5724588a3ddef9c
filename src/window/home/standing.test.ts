/*
 * Checks that the parts of the app which judge a card agree with each other. Small offices are
 * built around one or two cards, and the same office is put to the functions that say why a card
 * needs the person, count the needs, list them and word a run's end. The count and the list must
 * match, and where a reason is expected the run may not stand as done. Later tests do the same for
 * blocked cards, budgets, limits and failures, where the question is whether the person has to act
 * or the matter ends by itself.
 */
import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import { task } from '../../../test/kit/task'
import { lead } from '../../../test/kit/window'
import { emptyOffice, type OfficeState } from '../app/state/officeState'
import type { BoardCard, ParkReason } from '../../shared/board/board'
import { needsYouItems } from '../../shared/focused/needs/list'
import type { Task } from '../../shared/tasks/tasks'
import { whyNeedsYou } from '../../shared/standing/cardNeeds'
import { needsYouCount, officeWaitsFor } from '../../shared/standing/projectNeeds'
import { asItStands, endedWord } from '../../shared/standing/taskWords'
import { jobState } from '../../shared/focused/jobs/jobState'
import { simpleStatus } from '../../shared/focused/jobs/simpleBoard'
import { PAUSED } from '../../shared/tasks/budgetStops'
import { agentsPage } from '../agents/page/agentsPage'

/**
 * The default checker isn't an agent of the usual office here, which has only the lead. The row
 * with Priya adds an agent with this id, so that the check has somebody behind it.
 */
const review = (verdict: 'pass' | 'fail' | 'running', by = 'checker') => ({ verdict, by, notes: '', at: 1 })
/**
 * The question doubles as the expected reason: where a parked card calls the person, whyNeedsYou
 * gives back "Why?".
 */
const park = (reason: ParkReason, more = {}) => ({
  needsInput: { reason, question: 'Why?', since: 1, ...more },
})
/**
 * Nobody else is there to review, so work in review falls to the person unless a row sets other
 * people.
 */
const alone = { people: [], alone: true }

/** A card whose one run has ended, the office around it, why it needs the person, and what its end says by now. */
const CASES: readonly (readonly [
  string,
  Partial<BoardCard>,
  Partial<OfficeState> & { readonly run?: Partial<Task> },
  string | undefined,
  string,
])[] = [
  [
    'passed, and to be approved by the person as well',
    { column: 'review', review: review('pass') } as const,
    { myReviews: { ...alone, reviewMode: 'agent+human' } },
    'Waits for your review',
    'Needs your review',
  ],
  ['being checked', { column: 'review', review: review('running') } as const, {}, undefined, 'In review'],
  [
    'being checked by someone who asks something',
    { column: 'review', review: review('running') } as const,
    {
      agents: [lead, { ...lead, id: 'checker', name: 'Priya', status: 'needs_you', reviewing: 'a' }],
      permissions: [{ id: 'p', agentId: 'checker', toolName: 'Bash', input: {}, at: 1 }],
    },
    'Priya waits for your answer in its chat',
    'Needs you',
  ],
  ['approved, and landing', { column: 'review', merging: true } as const, {}, undefined, 'In review'],
  [
    'a teammate’s to review',
    { column: 'review', reviewer: 'person:Ben' } as const,
    { myReviews: { userId: 'me', people: [] } },
    undefined,
    'In review',
  ],
  ['sent back', { column: 'todo', review: review('fail') } as const, {}, undefined, 'Sent back'],
  [
    'sent back twice',
    { column: 'todo', review: review('fail'), ...park('review') } as never,
    {},
    'Why?',
    'Needs you',
  ],
  ['landed', { column: 'done' } as const, {}, undefined, 'Task Complete'],
  [
    'stopped at a plan’s limit',
    { column: 'doing', ...park('usage-limit') } as never,
    { run: { status: 'input' } },
    undefined,
    'Task Complete',
  ],
]

// The run is taken out first because it isn't a field of an office. What remains of the row is
// spread last and can replace the agents or the review settings.
test.each(CASES)('a card that is %s', (_, fields, { run, ...more }, why, word) => {
  // A row that names no run gets one that is done. Only the card stopped at a limit has a run
  // still waiting for input.
  const { status = 'done' } = run ?? {}
  const office = {
    ...emptyOffice,
    agents: [lead],
    board: [card('a', { taskId: 't', assignee: lead.id, ...fields })],
    tasks: [task('t', status)],
    myReviews: alone,
    firstJobSeen: true,
    ...more,
  } satisfies OfficeState
  const [it] = office.board
  if (!it) return expect.unreachable()
  expect(whyNeedsYou(it, office, 'developer')).toBe(why)
  // Both views count the same.
  const count = why ? 1 : 0
  // A reason must add exactly one to both figures, and no reason must leave both at zero.
  expect([needsYouCount(office), needsYouItems(office).length]).toEqual([count, count])
  // The report itself says that the run went well in each row, so the differences in wording come
  // from the card and its office.
  expect(endedWord({ ok: true, summary: '' }, it, office).word).toBe(word)
  // Nothing green waits.
  for (const run of office.tasks) if (why) expect(asItStands(run, it, office).status).not.toBe('done')
})

// No task with the id "theirs" is in this office, so the card has to be judged without its run. A
// question or a loop is then left alone here, while "elsewhere" and "conflict" still call the
// person.
test.each<[ParkReason, string | undefined, string]>([
  ['asked', undefined, 'In progress'],
  ['loop', undefined, 'In progress'],
  ['elsewhere', 'Why?', 'Waiting on you'],
  ['conflict', 'Why?', 'Waiting on you'],
])('of a card whose run is on another computer, %s is asked here: %s', (reason, why, word) => {
  const it = card('a', { column: 'doing', taskId: 'theirs', assignee: lead.id, ...park(reason) })
  const office = { ...emptyOffice, agents: [lead], board: [it], firstJobSeen: true } satisfies OfficeState
  const count = why ? 1 : 0
  expect(whyNeedsYou(it, office, 'developer')).toBe(why)
  expect([needsYouCount(office), needsYouItems(office).length]).toEqual([count, count])
  // The board's word and the dot of the job must follow whyNeedsYou, so that a card can't look
  // calm in one view and urgent in another.
  expect([simpleStatus(it, undefined, office), jobState(it, office).dot === 'needs']).toEqual([word, !!why])
})

test('a card that waits in vain needs the person, unless the one in its way does', () => {
  // Card a waits for card b, and its wait already records b as stopped. The arguments change only
  // b and its run; the result is the ids of the cards that need the person.
  const needs = (other: Partial<BoardCard>, status: Task['status']) => {
    const blocked = { cardId: 'b', reason: 'stopped', at: 1 } as const
    const waiting = {
      on: ['b'],
      reason: '',
      label: 'Blocked: “b”',
      kind: 'after',
      since: 1,
      blocked,
    } as const
    const office = {
      ...emptyOffice,
      agents: [lead],
      board: [
        card('a', { taskId: 't', assignee: lead.id, waiting }),
        card('b', { taskId: 'u', assignee: lead.id, ...other }),
      ],
      tasks: [task('t', 'waiting', { agentId: lead.id }), task('u', status, { agentId: lead.id })],
    } satisfies OfficeState
    const ids = office.board.flatMap(each => (whyNeedsYou(each, office, 'developer') ? each.id : []))
    expect([needsYouCount(office), needsYouItems(office).length]).toEqual([ids.length, ids.length])
    return ids.join()
  }
  // A declined run asks nothing, so a would wait forever and is the one to show. When b asks
  // something, b alone counts: answering it frees a, and counting both would make two needs of one
  // matter. A usage limit passes by itself, so neither calls.
  expect(needs({}, 'declined')).toBe('a')
  expect(needs(park('asked'), 'input')).toBe('b')
  expect(needs(park('usage-limit'), 'input')).toBe('')
})

test('a report of a failure follows its card', () => {
  // The report of the failure stays the same while the task and its card move on, as happens when
  // an old report is read after a new attempt.
  const word = (status: Task['status'], column: BoardCard['column'], summary = 'It broke.') => {
    const again = { ...emptyOffice, board: [card('a', { column, taskId: 't' })], tasks: [task('t', status)] }
    return endedWord({ ok: false, summary }, again.board[0], again)
  }
  expect(word('failed', 'todo')).toEqual({ word: "Couldn't finish", tone: 'danger' })
  expect(word('running', 'doing')).toEqual({ word: 'Running again', tone: 'quiet' })
  // The task is still failed, but its card is done, so the report no longer sounds an alarm.
  expect(word('failed', 'done').tone).toBe('quiet')
})

test('work that the day’s budget stopped goes on by itself, wherever it shows', () => {
  // The question starts with the shared PAUSED text, so the test keeps step if that wording
  // changes.
  const needsInput = { reason: 'budget', question: `${PAUSED}for today`, since: 1 } as const
  const held = card('a', { column: 'doing', taskId: 't', needsInput })
  const run = task('t', 'input', { agentId: lead.id })
  // The card and its run stay the same and only the day's spending differs, against a budget of 3.
  const words = (spendToday: number) => {
    const office = { ...emptyOffice, agents: [lead], board: [held], tasks: [run], dailyBudget: 3, spendToday }
    const { stopped, waiting } = agentsPage(office, () => '')
    return [simpleStatus(held, run, office), stopped.length, waiting.length]
  }
  // With 3 of 3 spent the work is listed as waiting. With nothing spent the budget no longer
  // explains the stop, so the same card waits on the person and moves to the stopped ones.
  expect(words(3)).toEqual(['Paused for a while, picks up by itself', 0, 1])
  expect(words(0)).toEqual(['Waiting on you', 1, 0])
})

test('what ends by itself is told, and calls nobody', () => {
  const limited = card('a', park('usage-limit'))
  expect(officeWaitsFor({ board: [limited], tasks: [] })).toBe('Paused until the usage limit resets')
  // The queued task brings its own words for what it waits for, and they are passed on unchanged.
  const queued = task('t', 'queued', { waitsFor: "Claude's limit: waits until 9am" })
  expect(officeWaitsFor({ board: [], tasks: [queued] })).toBe("Claude's limit: waits until 9am")
})

test('a failure counts until the person puts its report away, and what they stopped never does', () => {
  // A report put away is one missing from the inbox. The task stays failed and the card stays in
  // place, so the inbox alone decides between the first two expectations.
  const failed = (result: string, isSeen = false, more: Partial<OfficeState> = {}) => {
    const office = {
      ...emptyOffice,
      agents: [lead],
      board: [card('a', { column: 'todo', taskId: 't', assignee: lead.id })],
      tasks: [task('t', 'failed', { result })],
      taskInbox: isSeen
        ? []
        : [
            {
              id: 'i',
              taskId: 't',
              cardId: 'a',
              at: 1,
              title: 'a',
              agentId: lead.id,
              ok: false,
              summary: result,
            },
          ],
      ...more,
    } satisfies OfficeState
    return [needsYouCount(office), needsYouItems(office).length]
  }
  expect(failed('It broke.')).toEqual([1, 1])
  expect(failed('It broke.', true)).toEqual([0, 0])
  // This report is still in the inbox, yet it doesn't count: the result says that the work was
  // stopped, not that it broke.
  expect(failed('Stopped.')).toEqual([0, 0])
  // The sign-in is all that there is to do.
  const account = { id: 'account', kind: 'account', title: '', reason: '', unblocks: 0 } as never
  const autopilot = { status: 'running', plan: [], blockers: [account] } as const
  // The expired sign-in shows up twice, as a failed task and as a blocker of the run, and must
  // count once.
  expect(failed('OAuth token has expired', false, { autopilot })).toEqual([1, 1])
  // Without a card, the word has to come from the summary of the report alone.
  expect(endedWord({ ok: false, summary: 'Stopped: moved off Doing.' }, undefined, emptyOffice).word).toBe(
    'Stopped',
  )
})
