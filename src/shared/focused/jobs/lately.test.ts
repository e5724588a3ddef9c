/*
 * Checks what is listed as lately done by one person, and the line that greets an owner who was
 * away. The first test runs one office through `doneLately`, where documents are gathered before
 * finished jobs so that a document can stand for its job. The others give `catchUpLine` a shared
 * set of runs and move the times of leaving and returning.
 */
import { expect, test } from 'vitest'
import { card } from '../../../../test/kit/card'
import { task } from '../../../../test/kit/task'
import { HOUR, MINUTE } from '../../basics/durations'
import type { ChangelogEntry } from '../../board/changelog'
import type { Note } from '../../documents/notes'
import { catchUpLine, doneLately } from './lately'

test('a document stands for the job that it was written in, once that was checked', () => {
  const finished = (cardId: string, minute: number, agentId = 'ada'): ChangelogEntry =>
    ({
      id: cardId,
      kind: 'finished',
      agentId,
      cardId,
      cardTitle: cardId,
      at: minute * MINUTE,
    }) as ChangelogEntry
  const wrote = (docId: string) => ({
    path: docId,
    docId,
    agentId: 'ada',
    tool: 'doc_create',
    at: 50 * MINUTE,
  })
  // The documents are written at minute 50. The flyer ends at 60, so its document stands for it.
  // The call ends at 80, exactly 30 minutes later, which is just too late, so it is listed itself.
  // The owner's own job, the one being checked with its menu, the deleted document and Ben's job
  // all drop out.
  const office = {
    agents: [],
    board: [
      card('flyer', { column: 'done', taskId: 't' }),
      card('call', { column: 'done', taskId: 'u', doneNote: 'Closed' }),
      card('own', { column: 'done', assignee: 'me', doneNote: 'Done' }),
      card('checked', { column: 'review', review: { verdict: 'running', notes: '', by: 'qa', at: 0 } }),
      card('reads it', { column: 'doing', createdAt: 2 }),
    ],
    notes: [
      { id: 'text', title: '', cardIds: ['flyer', 'reads it'], createdAt: 1 } as unknown as Note,
      { id: 'menu', title: '', cardIds: ['checked'], createdAt: 1 } as unknown as Note,
    ],
    tasks: [task('t', 'done')],
    outputs: [wrote('text'), wrote('menu'), wrote('deleted')],
    changelog: [
      finished('flyer', 60),
      finished('call', 80),
      finished('own', 85),
      finished('gone', 90),
      finished('checked', 95),
      finished('other', 200, 'ben'),
    ],
  }
  expect(doneLately(office, 'ada')).toEqual([
    { key: 'job:gone', title: 'gone', at: 90 * MINUTE },
    { key: 'job:call', title: 'call', at: 80 * MINUTE, cardId: 'call', mark: 'Cancelled' },
    { key: 'doc:text', title: 'Untitled', at: 50 * MINUTE, docId: 'text', checkable: 'flyer' },
  ])
  // A teammate's computer has done it, and nothing here can have that checked.
  expect(doneLately({ ...office, tasks: [] }, 'ada')[2]).not.toHaveProperty('checkable', 'flyer')
})

/**
 * No card names the first run, so it isn't counted beside the second.
 */
const work = {
  board: [card('a', { taskId: 'second run' }), card('b', { taskId: 'approved later' })],
  tasks: [
    task('first run', 'done', { finishedAt: 2 * HOUR }),
    task('second run', 'done', { finishedAt: 3 * HOUR }),
    task('approved later', 'done', { finishedAt: 1, updatedAt: 3 * HOUR }),
  ],
}

// The return is at hour 6. Leaving at hour 1 misses only the run that ended at 3, while leaving at
// 0 also takes in the one that finished at 1 ms. An absence of 20 minutes is below the half hour
// that counts, whatever is needed.
test.each([
  [HOUR, 1, 'While you were away: 1 job finished, 1 needs you.'],
  [0, 0, 'While you were away: 2 jobs finished.'],
  [4 * HOUR, 3, 'While you were away: 3 things need you.'],
  [4 * HOUR, 0, undefined],
  [6 * HOUR - 20 * MINUTE, 3, undefined],
])('away since %s with %i needs', (awayAt, needs, line) =>
  expect(catchUpLine(work, awayAt, 6 * HOUR, needs)).toBe(line),
)

test('what finishes once the owner is back isn’t what they missed', () =>
  expect(catchUpLine(work, 0, 2 * HOUR, 0)).toBe('While you were away: 1 job finished.'))
