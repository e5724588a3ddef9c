/*
 * Carries cards by pointer and by keys and compares the resulting move messages with exact lists.
 * A drop only asks for a move: the cards change place when send brings the new state, so a test
 * that needs the result sends it itself. While a card is held, the live region of the board tells
 * where it would land. The last test does the same on a board so large that just a part of its
 * cards is in the page at once.
 */
import { expect, test } from 'vitest'
import { face, playBoard } from '../../kit/board'
import { card } from '../../kit/card'
import { agent, lead } from '../../kit/window'

const CARDS = [
  card('a'),
  card('b', { order: 1 }),
  card('c', { order: 2 }),
  card('runs', { column: 'doing' }),
  card('other', { column: 'doing', order: 1 }),
  card('ready', { column: 'review' }),
]

/**
 * Without beforeId the card was dropped on the column and not above a certain card. toEqual treats
 * the undefined key as if it were absent.
 */
const move = (id: string, column: string, beforeId?: string) => ({ type: 'card_move', id, column, beforeId })

test('the pointer moves a card where it is dropped, and nowhere when it is put back', async () => {
  const { page, board, send, sent } = await playBoard({ board: CARDS })
  await board.drag('c', 'a')
  await board.drag('a', 'doing')
  await board.lift('a')
  const gap = await page.$eval(face('c'), ({ parentElement }) =>
    parentElement?.getBoundingClientRect().toJSON(),
  )
  // Aims 2 pixels below the top edge of the box around c, so the drop falls just above the card.
  // The three steps give the page movements on the way, as a hand would.
  await page.mouse.move(gap.x + 40, gap.y + 2, { steps: 3 })
  await board.drop()
  expect(await sent()).toEqual([move('c', 'todo', 'a'), move('a', 'doing'), move('a', 'todo', 'c')])

  await board.lift('ready')
  await board.moveTo('done')
  await page.waitForSelector('[data-column=done] .board-drop-end')
  await board.moveTo('ready')
  await board.drop()
  // In CARDS a already stands right before b, and no message has told the board that the earlier
  // moves took effect. Dropping it there changes nothing, so nothing is sent.
  await board.drag('a', 'b')
  expect(await sent()).toEqual([])

  // Its agent finishes it while it is held. To reorder it then mustn't start it again.
  await board.lift('runs')
  send({
    type: 'cards',
    cards: [card('runs', { column: 'review', order: 1 }), card('b', { title: 'Heard', order: 1 })],
  })
  // The new title of b is the sign that the message has arrived. Without this wait the card could
  // be dropped before its change of column is known.
  await board.sees('Heard')
  await board.moveTo('doing')
  await board.drop()
  expect([await sent(), await board.cardsIn('review')]).toEqual([[], ['ready', 'runs']])
})

test('a held card says over Doing whom a drop there starts', async () => {
  const { page, board } = await playBoard({
    agents: [lead, agent({ id: 'ada', name: 'Ada', role: 'Cook' })],
    board: [card('soup', { assignee: 'ada' }), card('mine', { assignee: 'me', order: 1 })],
  })
  const said = () => page.$eval('.board-columns [aria-live]', ({ textContent }) => textContent)
  await board.focus('soup')
  await board.keys('Space', 'ArrowRight')
  await expect.poll(said).toBe('Doing, place 1 of 1. Starts Ada')
  // Escape puts soup back, and the arrow goes down to mine. That one belongs to the person, so the
  // same place in Doing is read out without anyone to start.
  await board.keys('Escape', 'ArrowDown', 'Space', 'ArrowRight')
  await expect.poll(said).toBe('Doing, place 1 of 1')
  await board.keys('Escape')

  await board.lift('soup')
  await board.moveTo('doing')
  await board.sees('Starts Ada', '[data-column=doing] header')
  await board.moveTo('soup')
  await page.waitForSelector('[data-column=doing] header .clip', { hidden: true })
  await board.drop()
})

test('the keys move a marker, and only the drop moves the card', async () => {
  const { page, board, send, sent } = await playBoard({ board: CARDS })
  const said = () => page.$eval('.board-columns [aria-live]', ({ textContent }) => textContent)
  await board.focus('a')
  // End reaches c, the third card. Doing has only two, so the arrow to the right lands on the
  // second, other, and the one up on runs.
  await board.keys('End', 'ArrowRight', 'ArrowUp')
  expect(await board.focused()).toBe('runs')
  await board.keys('ArrowLeft', 'Space', 'ArrowRight', 'ArrowRight', 'End')
  expect(await said()).toBe('Review, place 2 of 2')
  await board.keys('Escape', 'Space', 'ArrowDown', 'ArrowUp', 'Space')
  expect([await said(), await sent()]).toEqual(['Put back “a”.', []])

  // The marker enters Doing above runs, and one step down puts it between runs and other. The
  // message therefore names other as the card to stand before.
  await board.keys('Space', 'ArrowRight', 'ArrowDown', 'Enter')
  expect(await sent()).toEqual([move('a', 'doing', 'other')])
  send({
    type: 'cards',
    cards: [card('a', { column: 'doing', order: 1 }), card('other', { column: 'doing', order: 2 })],
  })
  await expect.poll(() => board.cardsIn('doing')).toEqual(['runs', 'a', 'other'])
  expect(await board.focused()).toBe('a')

  // Past its menu.
  await board.keys('Tab', 'Tab')
  expect(await page.evaluate(() => document.activeElement?.ariaLabel)).toBe('Add a card to Review')
  await board.keys('Tab', 'Enter')
  await page.waitForSelector('dialog[aria-label=ready]')
  // The card changes column while its dialog is open. Closing the dialog must give the focus to
  // its face in Done and not lose it with the old one.
  send({ type: 'cards', cards: [card('ready', { column: 'done' })] })
  await page.waitForSelector(`[data-column=done] ${face('ready')}`)
  await board.keys('Escape')
  await expect.poll(() => board.focused()).toBe('ready')

  // When it goes, the keyboard goes on from the card that took its place.
  const rest = CARDS.filter(({ id }) => id !== 'ready')
  const last = card('last', { column: 'done', order: 1 })
  send({ type: 'board', cards: [...rest, last, card('ready', { column: 'done' })] })
  await page.waitForSelector(face('last'))
  send({ type: 'board', cards: [...rest, last] })
  await expect.poll(() => board.focused()).toBe('last')
})

test('on a board of 5,000 cards, any of them is found, shown and carried', async () => {
  const done = Array.from({ length: 4000 }, (_, order) =>
    card(`done${order}`, { column: 'done', order, updatedAt: order }),
  )
  // Together with the 4,000 done cards and the one that waits, this makes 5,000. The titles repeat
  // a phrase 0 to 8 times, so the faces differ in height and a place in the list can't be worked
  // out from one fixed height.
  const later = Array.from({ length: 999 }, (_, order) =>
    card(`later${order}`, { column: 'backlog', order, title: `Later ${'and later '.repeat(order % 9)}` }),
  )
  const waiting = { on: ['later900'], reason: '', label: '', kind: 'parked', since: 1 } as const
  const { page, board, sent } = await playBoard({ board: [...done, ...later, card('waits', { waiting })] })
  const inView = (id: string) =>
    page.waitForSelector(face(id)).then(shown => shown?.isIntersectingViewport({ threshold: 0.9 }))
  expect((await page.$$('.board-card')).length).toBeLessThan(80)

  await page.type('.board-search input', 'done')
  // All 4,000 done cards match, and the search lists 6 of them: 4000 - 6 = 3994.
  await board.sees('+3994 more: narrow the search')
  await page.keyboard.type('0')
  await board.keys('Enter')
  await page.waitForSelector('dialog[aria-label=done0]')
  expect((await page.$$('dialog option')).length).toBeLessThan(30)
  await board.choose('Parent card', 'waits')
  expect(await sent()).toEqual([{ type: 'card_save', card: { id: 'done0', parentId: 'waits' } }])
  await board.press('Done')

  await page.click(`${face('waits')} .card-wait-link`)
  await expect.poll(() => inView('later900')).toBe(true)

  await board.lift('done0')
  await page.$eval('[data-column=done] .board-cards', list => list.scrollTo(0, list.scrollHeight / 2))
  // The cards from the old place have to leave the page first. Otherwise the ninth card read below
  // could be one that is about to go.
  await page.waitForSelector(face('done1'), { hidden: true })
  const beforeId = (await board.cardsIn('done'))[8] ?? ''
  await board.moveTo(beforeId)
  await board.drop()
  expect(await sent()).toEqual([move('done0', 'done', beforeId)])

  await board.focus('waits')
  await board.keys('ArrowLeft', 'End')
  await expect.poll(() => inView('later998')).toBe(true)
  // Home takes the marker to the top of the 999 cards and the view goes along. Escape must bring
  // back both the view and the focus to the last one.
  await board.keys('Space', 'Home')
  await expect.poll(() => inView('later0')).toBe(true)
  await board.keys('Escape')
  await expect.poll(() => inView('later998')).toBe(true)
  expect(await board.focused()).toBe('later998')
})
