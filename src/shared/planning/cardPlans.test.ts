/*
 * These tests run `checkAnswer` over a table of planner answers, then check which cards
 * `planCandidates` picks and in what order. The fixtures hold one card for each stage that
 * matters: the card being planned, one not started, one running and one done. With an empty task
 * list, a card's state comes from its column alone.
 */
import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import { type CardPlanAnswer, checkAnswer, planCandidates } from './cardPlans'

const BRIEF = { problem: 'p', solution: 's', doneWhen: 'd' }
const CARDS = [card('new'), card('open'), card('runs', { column: 'doing' }), card('over', { column: 'done' })]
const board = { get: (id: string | undefined) => CARDS.find(each => each.id === id) }

// The optional third value is `skipCheck`. It doesn't hinder a `new` answer, because that branch
// returns first, but it refuses a duplicate before the target is even looked up.
test.each<[CardPlanAnswer, string, boolean?]>([
  [{ outcome: 'new', agent: 'ada', ...BRIEF }, 'accepted', true],
  [{ outcome: 'new', agent: 'lead', ...BRIEF }, 'No teammate "lead". Use an id from the team list: ada.'],
  [{ outcome: 'new', agent: 'ada', ...BRIEF, solution: ' ' }, 'A new card needs'],
  [{ outcome: 'duplicate', cardId: 'open' }, 'The user chose to keep', true],
  [{ outcome: 'duplicate', cardId: 'new' }, 'No card new'],
  [{ outcome: 'duplicate', cardId: 'over' }, 'answer done, not duplicate'],
  [{ outcome: 'duplicate', cardId: 'runs' }, 'accepted'],
  [{ outcome: 'merge', cardId: 'runs', merged: BRIEF }, 'has started'],
  [{ outcome: 'merge', cardId: 'open' }, 'A merge needs'],
  [{ outcome: 'follow-up', cardId: 'open', note: 'n' }, "isn't running or in review"],
  [{ outcome: 'follow-up', cardId: 'runs' }, 'A follow-up needs'],
  [{ outcome: 'done', cardId: 'open' }, "isn't done"],
])('%j: %s', (answer, expected, skipCheck = false) => {
  // `new` is the card being planned, so an answer that names it as its own duplicate finds no
  // target.
  const scene = { cardId: 'new', board, tasks: [], teamIds: ['ada'], skipCheck }
  expect(checkAnswer(answer, scene) ?? 'accepted').toContain(expected)
})

test('the planner sees the most alike first, and nothing that was closed or is long done', () => {
  const now = 20 * 86_400_000
  const added = card('Menu prices')
  const others = [
    card('Older'),
    card('Just done', { column: 'done', updatedAt: now }),
    card('Menu photos'),
    card('Long done', { column: 'done' }),
    card('Merged', { mergedInto: 'Older' }),
  ]
  // `Just done` and `Older` share no word with the added card, so the later update decides between
  // them.
  expect(planCandidates(added, [added, ...others], now).map(({ id }) => id)).toEqual([
    'Menu photos',
    'Just done',
    'Older',
  ])
})
