/** Decisions that teammates make, on their own computers, about work that was done here. */
import { expect, test } from 'vitest'
import { flushSaves } from '../../../src/main/files/store'
import type { BoardCard } from '../../../src/shared/board/board'
import { openShop, REVIEWER_FILES, type Shop, shopOf } from '../../kit/branches'
import { openOffice } from '../../kit/office'
import { temporaryProject } from '../../kit/project'

const BY_ROBIN = { reviewer: 'person:Robin' }

/** A card comes in as a teammate has changed it. */
const receive = ({ office, cardOf }: Shop, id: string, change: Partial<BoardCard>): void =>
  office.applyRemote({ cards: [{ ...cardOf(id), ...change, updatedAt: Date.now() + 1 }] })

test('work on a branch lands when a teammate moves its card to Done, and is left alone when they close it', async () => {
  const shop = await openShop()
  for (const id of ['menu', 'sign']) await shop.finish(id, { [`${id}.md`]: 'Soup\n' }, BY_ROBIN)
  // The teammate had yet to hear of the branch.
  receive(shop, 'menu', { title: 'Menu', branch: undefined })
  receive(shop, 'menu', { column: 'done' })
  receive(shop, 'sign', { column: 'done', branch: undefined })
  await shop.columnIs('menu', 'done')
  expect(await shop.subjects()).toEqual(['Menu', 'First commit'])
  expect(shop.cardOf('sign').column).toBe('done')
  expect(shop.checkoutOf('sign').branch).toContain('sign')
})

test('a card that waits for its agent lands what it has once a teammate has put it in Done', async () => {
  const shop = await openShop()
  await shop.begin('menu', { 'menu.md': 'Soup\n' })
  shop.office.updateTask(shop.taskOf('menu'), { status: 'queued' })
  receive(shop, 'menu', { column: 'done' })
  expect(shop.taskOf('menu').status).toBe('declined')
  await shop.columnIs('menu', 'done')
  expect(await shop.subjects()).toEqual(['menu', 'First commit'])
})

test('a teammate who takes a card out of Review ends its check, and the landing that was to follow', async () => {
  const shop = await openShop({ files: REVIEWER_FILES, settings: { reviewMode: 'agent' } })
  await shop.finish('menu', { 'menu.md': 'Soup\n' })
  const { queue } = shop.office.mustGet('rita')
  expect(queue).toHaveLength(1)
  shop.office.changeCheckout('menu', { landAsked: 1 })
  receive(shop, 'menu', { column: 'todo', review: undefined })
  expect(shop.office.mustGet('rita').queue).toEqual([])
  expect(shop.checkoutOf('menu').landAsked).toBeUndefined()
})

test('a reviewer decides on their own computer, and the one that did the work follows', async () => {
  const shop = await openShop()
  for (const id of ['menu', 'sign']) await shop.finish(id, { [`${id}.md`]: 'Soup\n' }, BY_ROBIN)

  const { office: robins } = await openOffice(await temporaryProject(), { isShared: () => true })
  robins.setSettings({ ...robins.settings, people: [{ name: 'Robin', userId: 'robin' }] })
  robins.setSync({
    userId: 'robin',
    stop: () => undefined,
    push: async ({ card }) => {
      if (card) shop.office.applyRemote({ cards: [card] })
    },
  })
  robins.applyRemote({ cards: [shop.cardOf('menu'), shop.cardOf('sign')] })
  robins.decideReview('menu', 'approve')
  robins.decideReview('sign', 'send_back', 'Say closed')

  await shop.columnIs('menu', 'done')
  expect(await shop.subjects()).toEqual(['menu', 'First commit'])
  await shop.columnIs('sign', 'doing')
  expect(shop.cardOf('sign')).toMatchObject({
    review: { verdict: 'fail', by: 'person:Robin' },
    description: expect.stringContaining('Say closed'),
  })
})

test('work that was stopped or undone here is a teammate’s to go on with', async () => {
  const shop = await openShop()
  await shop.finish('menu', { 'menu.md': 'Half a soup\n' }, BY_ROBIN)
  receive(shop, 'menu', { column: 'doing', taskId: 'theirs' })
  receive(shop, 'menu', { column: 'done' })
  expect(shop.cardOf('menu')).toMatchObject({ column: 'done', taskId: 'theirs' })
  expect(shop.cardOf('menu').merging).toBeUndefined()

  await shop.finish('sign', { 'sign.md': 'Open\n' }, BY_ROBIN)
  await shop.office.revertCard('sign')
  receive(shop, 'sign', { column: 'backlog', assignee: 'robin' })
  expect(shop.cardOf('sign')).toMatchObject({ column: 'backlog', assignee: 'robin' })
})

test('work on a branch lands when git brings a board on which its card is done', async () => {
  const shop = await openShop()
  for (const id of ['menu', 'sign', 'list']) await shop.finish(id, { [`${id}.md`]: 'Soup\n' }, BY_ROBIN)
  flushSaves()
  const old = await shop.read('.halvo/board.json')
  /** As a teammate's computer has written the board. */
  const pull = async (id: string, change: Partial<BoardCard> = {}): Promise<void> => {
    const { cards } = JSON.parse(old)
    const pulled = cards.map((card: BoardCard) => {
      const done = { ...card, column: 'done', updatedAt: Date.now() + 1, ...change }
      return card.id === id ? done : (shop.office.board.get(card.id) ?? card)
    })
    await shop.write({ '.halvo/board.json': JSON.stringify({ cards: pulled }) })
  }
  await pull('menu')
  shop.office.readChangedFiles(new Set())
  await shop.columnIs('menu', 'done')
  expect(await shop.subjects()).toEqual(['menu', 'First commit'])

  await pull('sign', { updatedAt: 1 })
  shop.office.readChangedFiles(new Set())
  await shop.quiet()
  expect(await shop.subjects()).toHaveLength(2)

  flushSaves()
  await pull('list')
  const again = shopOf(await shop.reopen(), shop)
  await again.columnIs('list', 'done')
  expect(await shop.subjects()).toEqual(['list', 'menu', 'First commit'])
})
