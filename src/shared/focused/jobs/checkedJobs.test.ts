/*
 * Checks how a review's notes shrink to one line, and which cards `checkedJobs` lists, in what
 * order and with which next step. Small builders make the reviews and changelog entries, and
 * `jobs` lays a test's board and other data over what `withoutOffice` gives, with 'reviewer' as
 * the checker. Times are small plain numbers, since only their order matters.
 */
import { expect, test } from 'vitest'
import { card } from '../../../../test/kit/card'
import { task } from '../../../../test/kit/task'
import { withoutOffice } from '../../standing/cardNeeds'
import type { AgentInfo } from '../../agents/agents'
import type { BoardCard, CardReview } from '../../board/board'
import { checkedJobs, firstLine } from './checkedJobs'

const agents = [{ id: 'maya', name: 'Maya' } as AgentInfo]
const by = (verdict: CardReview['verdict'], at: number, notes = ''): CardReview => ({
  verdict,
  at,
  notes,
  by: 'reviewer',
})
/**
 * The id joins card and time, so two entries for one card differ: "fixed3" and "fixed5".
 */
const logged = (cardId: string, at: number, notes: string, reviewer = 'reviewer') => ({
  id: `${cardId}${at}`,
  at,
  kind: 'review' as const,
  agentId: 'maya',
  cardId,
  summary: '',
  review: { verdict: 'fail' as const, by: reviewer, notes },
})
const jobs = (board: readonly BoardCard[], work: Partial<Parameters<typeof checkedJobs>[0]> = {}) =>
  checkedJobs({ ...withoutOffice(), agents, board, ...work }, 'reviewer')

test.each([
  ['## Missing totals', 'Missing totals'],
  ['\n \n1) Late', 'Late'],
  ['**Bold** point', 'Bold point'],
  ['-', '-'],
  [undefined, ''],
])('the first line of %j', (notes, line) => expect(firstLine(notes)).toBe(line))

test('each job shows once, the ones sent back above the others, however old', () => {
  // The last two must not show: one has no verdict yet and no logged send-back, the other was
  // merged into another card despite its pass.
  const board = [
    card('old', { review: by('pass', 50) }),
    card('new', { review: by('pass', 60) }),
    card('fixed', { review: by('pass', 9) }),
    card('judged by another', { review: { ...by('fail', 30), by: 'me' }, column: 'done' }),
    card('under check', { review: by('running', 70) }),
    card('merged', { review: by('pass', 70), mergedInto: 'new' }),
  ]
  // Of the two entries for 'fixed' the later one gives the reason. The one for 'old' is by 'me',
  // so it must not count as sent back.
  const changelog = [
    logged('fixed', 3, 'First'),
    logged('fixed', 5, 'Second'),
    logged('judged by another', 4, 'No date'),
    logged('old', 4, 'Not the checker', 'me'),
  ]
  // Sent-back jobs go by the time of the send-back, 5 before 4, and stay above passes at 60 and
  // 50.
  expect(jobs(board, { changelog }).map(({ cardId, sentBack }) => [cardId, sentBack?.reason, sentBack?.next]))
    // prettier-ignore
    .toEqual([
      ['fixed', 'Second', 'Fixed, then passed'],
      ['judged by another', 'No date', 'Finished'],
      ['new', undefined, undefined],
      ['old', undefined, undefined],
    ])
})

/**
 * The send-back comes from the card itself here, as these cases have no changelog.
 */
const FAILED = { review: by('fail', 1), taskId: 't' }
test.each<[string, Partial<BoardCard>, string]>([
  ['someone works on it', { column: 'doing', assignee: 'maya' }, 'Maya is fixing it'],
  ['nobody known does', { column: 'doing' }, 'The team is fixing it'],
  [
    'it asks the owner',
    { column: 'doing', needsInput: { reason: 'conflict', question: '?', since: 1 } },
    'Waiting on you',
  ],
  ['a teammate’s computer did it over', { column: 'review' }, 'Waiting for approval'],
  ['it lies there', {}, 'Not picked up yet'],
])('what comes after a send-back: %s', (_, rest, next) =>
  expect(jobs([card('job', { ...FAILED, ...rest })])[0]?.sentBack?.next).toBe(next),
)

test('a job that is queued again is being fixed, and its worker is the one who has it', () => {
  // The column alone would give 'Not picked up yet', so the queued task must bring both the name
  // and the next step.
  const [job] = jobs([card('job', FAILED)], { tasks: [{ ...task('t', 'queued'), agentId: 'maya' }] })
  expect(job).toMatchObject({ who: 'Maya', sentBack: { next: 'Maya is fixing it' } })
})
