import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import type { BoardCard } from '../board/board'
import { cardFromTeam, withOwnChanges } from './teamCards'

test('a run that was finished meanwhile can’t be stopped any more, but finished work can be undone', () => {
  const mine = card('a', { taskId: 't', stoppedRun: 't', updatedAt: 3 })
  const theirs = card('a', { taskId: 't', column: 'done', updatedAt: 2 })
  const columnAfter = (before: Partial<BoardCard>): string =>
    withOwnChanges(card('a', { taskId: 't', ...before }), mine, theirs).column
  expect([columnAfter({ column: 'doing' }), columnAfter({ column: 'review' })]).toEqual(['done', 'todo'])
})

test('what two people wrote in a card at once is joined, alike on both computers', () => {
  const before = card('a', { description: 'Soup.', updatedAt: 1 })
  const mine = card('a', { description: 'Soup.\n\nWith leek, and hot.', updatedAt: 2 })
  const theirs = card('a', { description: 'For Monday.\n\nSoup.', doneWhen: 'It is served.', updatedAt: 3 })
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

test('a card says no longer that nobody was assigned once a teammate has put somebody on it', () => {
  const mine = card('a', { unassigned: 'Nobody was assigned.' })
  expect(cardFromTeam(mine, card('a')).unassigned).toBe('Nobody was assigned.')
  expect(cardFromTeam(mine, card('a', { assignee: 'maya' })).unassigned).toBeUndefined()
})
