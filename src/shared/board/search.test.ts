/*
 * Covers the search from the points of one card, through the order of the matches on a board, to
 * the groups that a person sees. Each step rests on the one before.
 */
import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import { task } from '../../../test/kit/task'
import { rank, score, searchBoards } from './search'

test.each([
  ['  ', 0],
  ['FIX log', 7],
  ['slow password', 2],
  ['fix missing', 0],
  ['1a2b', 1],
])('the score of %j', (query, points) => {
  const login = card('1a2b', { title: 'Fix login', description: 'It is slow.', doneWhen: 'A Password works' })
  // A word that begins the title gives 4 points, one later in it 3, and one found only in the body
  // or id 1. "FIX log" makes 4 + 3, while "fix missing" drops to 0 for its second word.
  expect(score(login, query)).toBe(points)
})

test('open cards come before finished ones, then the better match, then the later', () => {
  const cards = [
    card('menu done', { column: 'done' }),
    card('menu declined', { taskId: 't', updatedAt: 2 }),
    card('old menu'),
    card('new menu', { updatedAt: 2, column: 'review' }),
    card('menu'),
  ]
  expect(rank(cards, 'menu', [task('t', 'declined')]).map(found => found.card.id)).toEqual([
    'menu',
    'new menu',
    'old menu',
    'menu declined',
    'menu done',
  ])
})

test('a card is listed once: under its sprint, its column or its project', () => {
  const board = [
    card('a1', { column: 'backlog' }),
    card('a2', { sprintId: 's' }),
    card('a3', { column: 'doing' }),
  ]
  const others = [
    { id: 'p', name: 'Shop', board: [card('a4')] },
    { id: 'q', name: 'Nothing here', board: [card('b')] },
  ]
  const groups = (sprintId?: string) =>
    searchBoards('a', { board, sprintId }, others).map(({ label, cards }) => `${label} ${cards.length}`)
  // "a2" is left out of To do because its sprint already lists it.
  expect(groups('s')).toEqual(['This sprint 1', 'Doing 1', 'Backlog 1', 'Shop 1'])
  expect(groups()).toEqual(['To do 1', 'Doing 1', 'Backlog 1', 'Shop 1'])
})
