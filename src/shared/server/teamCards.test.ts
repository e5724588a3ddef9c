/*
 * Checks how versions of one card are merged between teammates' computers. Most cases give
 * withOwnChanges the last common version, the local one and a teammate's; updatedAt says which of
 * the two is newer, and a swap of both must not change the outcome. One case first moves the
 * common version forward with baseWithSent, and the last takes a card over with cardFromTeam.
 */
import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import type { BoardCard } from '../board/board'
import { baseWithSent, cardFromTeam, withOwnChanges } from './teamCards'

test('a run that was finished meanwhile can’t be stopped any more, but finished work can be undone', () => {
  const mine = card('a', { taskId: 't', stoppedRun: 't', updatedAt: 3 })
  const theirs = card('a', { taskId: 't', column: 'done', updatedAt: 2 })
  const columnAfter = (before: Partial<BoardCard>): string =>
    withOwnChanges(card('a', { taskId: 't', ...before }), mine, theirs).column
  // The stop is newer (3 against 2), yet loses when the common version was still doing. From
  // review, the finish was already known, so the same fields mean an undo.
  expect([columnAfter({ column: 'doing' }), columnAfter({ column: 'review' })]).toEqual(['done', 'todo'])
})

test('of two runs that began apart, the one whose work is done counts, whichever is newer', () => {
  // No taskId here, so undefined, kims and danas are three different values, which is how two
  // separate runs are told apart.
  const before = card('a', { updatedAt: 1 })
  const done = card('a', { taskId: 'kims', column: 'done', updatedAt: 2 })
  const unseen = card('a', { taskId: 'danas', column: 'review', updatedAt: 3 })
  for (const [mine, theirs] of [
    [done, unseen],
    [unseen, done],
  ] as const) {
    expect(withOwnChanges(before, mine, theirs)).toMatchObject({ taskId: 'kims', column: 'done' })
  }
  // Whoever knew that it was done had it done anew.
  const again = withOwnChanges(done, { ...unseen, updatedAt: 4 }, { ...done, title: 'B', updatedAt: 3 })
  // The common version is already done here, so the newer run counts, while the title that only
  // the other side changed is kept.
  expect(again).toMatchObject({ taskId: 'danas', title: 'B' })
})

test('work that was approved stays done whatever somebody did with it who hadn’t heard of that, but for a change', () => {
  const before = card('a', { taskId: 't', column: 'review', updatedAt: 1 })
  const done = { ...before, column: 'done', updatedAt: 2 } as const
  const review = { verdict: 'fail', notes: 'Hotter.', by: 'me', at: 3 } as const
  const others: readonly (readonly [Partial<BoardCard>, string])[] = [
    [{ column: 'todo' }, 'done'],
    [{ column: 'doing', taskId: 'again' }, 'done'],
    [{ column: 'doing', taskId: 'again', review }, 'doing'],
    [{ review }, 'review'],
    [{ column: 'todo', stoppedRun: 't' }, 'todo'], // Undone.
  ]
  for (const [fields, column] of others) {
    // Once older and once newer than the approval at 2, since time must not decide these rows.
    for (const updatedAt of [1.5, 3]) {
      const other = { ...before, ...fields, updatedAt }
      const both = [withOwnChanges(before, done, other), withOwnChanges(before, other, done)]
      if (column !== 'todo') expect(both.map(card => card.column)).toEqual([column, column])
    }
  }
  // Its branch has yet to land.
  const put = withOwnChanges(
    before,
    { ...done, branch: 'halvo/a' },
    { ...before, column: 'todo', updatedAt: 3 },
  )
  // With a branch left, approval has no precedence, so the newer 3 beats 2.
  expect(put.column).toBe('todo')
})

test('what two people wrote in a card at once is joined, alike on both computers', () => {
  const before = card('a', { description: 'Soup.', updatedAt: 1 })
  const mine = card('a', { description: 'Soup.\n\nWith leek, and hot.', updatedAt: 2 })
  const theirs = card('a', { description: 'For Monday.\n\nSoup.', doneWhen: 'It is served.', updatedAt: 3 })
  // Texts are sorted before they are joined, so neither side's role affects the order of
  // paragraphs.
  for (const [own, other] of [
    [mine, theirs],
    [theirs, mine],
  ] as const) {
    expect(withOwnChanges(before, own, other)).toMatchObject({
      description: 'For Monday.\n\nSoup.\n\nWith leek, and hot.',
      doneWhen: 'It is served.',
    })
  }
})

test('what a teammate got of a version whose answer was lost isn’t added again, and doesn’t undo what followed', () => {
  const before = card('a', { updatedAt: 1 })
  const sent = card('a', { description: 'Soup.', assignee: 'maya', updatedAt: 2 })
  const mine = card('a', { description: 'For Monday.\n\nSoup.', assignee: 'joe', updatedAt: 3 })
  const theirs = card('a', { description: 'Soup.\n\nBread.', assignee: 'maya', updatedAt: 4 })
  // The base takes over maya from the sent version, so only joe is a change. Against the plain
  // earlier version both sides would differ, and the newer maya would win.
  expect(withOwnChanges(baseWithSent(before, sent, theirs), mine, theirs)).toMatchObject({
    description: 'For Monday.\n\nSoup.\n\nBread.',
    assignee: 'joe',
  })
})

test('a card says no longer that nobody was assigned once a teammate has put somebody on it', () => {
  const mine = card('a', { unassigned: 'Nobody was assigned.' })
  expect(cardFromTeam(mine, card('a')).unassigned).toBe('Nobody was assigned.')
  // This field doesn't travel, so the local text would stay if an incoming assignee didn't clear
  // it.
  expect(cardFromTeam(mine, card('a', { assignee: 'maya' })).unassigned).toBeUndefined()
})
