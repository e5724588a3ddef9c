/** Undoing a card that was done in the project's own folder. */
import { rmSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { TurnRecord } from '../../../src/main/office/agents/liveAgent'
import { openShop } from '../../kit/branches'

const openShared = async () => {
  const shop = await openShop({
    files: { 'menu.md': 'Soup\n\nFish\n\nCake\n', 'sign.md': 'Open\n' },
    settings: { isolation: 'shared', workBranch: undefined },
  })
  await shop.finish('menu')
  const pathOf = (name: string): string => join(shop.folder, name)
  /** A turn in which an agent writes a file, of the card unless it is the lead's. */
  const turn = async (agentId: string, name: string, text: string): Promise<TurnRecord['id']> => {
    const record: Pick<TurnRecord, 'id' | 'taskId' | 'files' | 'startedAt'> = {
      id: `${agentId} ${shop.office.state.turns.length}`,
      files: new Map(),
      startedAt: Date.now(),
      ...(agentId !== 'lead' && { taskId: shop.taskOf('menu').id }),
    }
    shop.office.rememberOriginal(record, pathOf(name))
    await writeFile(pathOf(name), text)
    shop.office.recordTurn(shop.office.mustGet(agentId), record)
    return record.id
  }
  const texts = () => Promise.all(['menu.md', 'sign.md'].map(name => readFile(pathOf(name), 'utf8')))
  return { ...shop, pathOf, turn, texts }
}

test('a card is undone as a whole or not at all, and whoever built on it is named', async () => {
  const shop = await openShared()
  const { office } = shop
  await shop.turn('ada', 'menu.md', 'Leek soup\n\nFish\n\nCake\n')
  await shop.turn('ada', 'sign.md', 'Closed\n')
  const later = await shop.turn('lead', 'menu.md', 'Onion soup\n\nFish\n\nCake\n')
  const before = await shop.texts()
  const { name } = office.mustGet('lead').info
  const reason = `${name} changed “menu.md” after it, and would lose that. Undo that first.`
  office.act({ type: 'card_undo', id: 'menu' })
  expect(shop.notesOf('lead').at(-1)).toBe(`Couldn't undo “menu”: ${reason}`)
  expect(shop.taskOf('menu').keptWhy).toBe(reason)
  expect(await shop.texts()).toEqual(before)

  await office.undoByHand(later)
  expect(shop.taskOf('menu').keptWhy).toBeUndefined()
  await writeFile(shop.pathOf('menu.md'), 'Leek soup\n\nFish\n\nCake, mine\n')
  office.act({ type: 'card_undo', id: 'menu' })
  expect(await shop.texts()).toEqual(['Soup\n\nFish\n\nCake\n', 'Open\n'])
  expect(shop.cardOf('menu').column).toBe('todo')
})

test('a card stays as it is while there is no copy of something that it changed', async () => {
  const shop = await openShared()
  const { office } = shop
  await shop.turn('ada', 'menu.md', 'Leek soup\n')
  const first = await shop.turn('ada', 'sign.md', 'Closed\n')
  await shop.turn('ada', 'menu.md', 'Onion soup\n')
  rmSync(join(office.checkpointDir, first), { recursive: true })
  office.act({ type: 'card_undo', id: 'menu' })
  expect(await shop.texts()).toEqual(['Onion soup\n', 'Closed\n'])
  expect(shop.notesOf('lead').at(-1)).toBe(
    "Couldn't undo “menu”: there are no copies to put back of “sign.md”.",
  )
})

test('that an agent is at work on a part of a card keeps it from being undone only as long as that is so', async () => {
  const shop = await openShared()
  await shop.turn('ada', 'menu.md', 'Leek soup\n')
  await shop.begin('soup', {}, { parentId: 'menu' })
  shop.office.act({ type: 'card_undo', id: 'menu' })
  expect(shop.taskOf('menu').keptWhy).toBe('An agent is still working on it.')
  await shop.end('soup')
  expect(shop.taskOf('menu').keptWhy).toBeUndefined()
})
