/** Undoing one turn of a card whose branch has taken in what others have landed since. */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { headOf } from '../../../src/main/git/headOf'
import { openShop, type Shop, shell } from '../../kit/branches'

const MENU = ['Bread', '', 'Soup', '', 'Fish', '']
const menu = (change: Readonly<Record<string, string>>): string =>
  MENU.map(line => change[line] ?? line).join('\n')

/** Ada writes a file in her checkout, in a turn that can be undone. */
const edit = async (shop: Shop, id: string, text: string): Promise<string> => {
  const { path } = shop.checkoutOf('soup')
  const turn = { id, taskId: shop.taskOf('soup').id, files: new Map(), head: await headOf(path) }
  const file = join(path, 'menu.md')
  shop.office.rememberOriginal(turn, file)
  await writeFile(file, text)
  shop.office.recordTurn(shop.office.mustGet('ada'), turn)
  return file
}

test.for([
  ['what others have landed since', 'Fish', 'Trout', { Fish: 'Trout' }],
  ['all, where they have changed the same lines', 'Bread', 'Rolls', { Bread: 'Rolls', Soup: 'Hot soup' }],
] as const)('an undo leaves %s', async ([, line, theirs, expected]) => {
  const shop = await openShop({ files: { 'menu.md': menu({}) } })
  await shop.begin('soup')
  // An earlier turn's change of the same line is what the second one's undo would go back to.
  const isClash = line === 'Bread'
  if (isClash) await edit(shop, 'first', menu({ Bread: 'Toast' }))
  const file = await edit(shop, 'second', menu({ Soup: 'Hot soup', ...(isClash && { Bread: 'Toast' }) }))
  await shop.finish('other', { 'menu.md': menu({ [line]: theirs }) }, { assignee: 'ben' })
  const { path } = shop.checkoutOf('soup')
  await shell(path, 'git commit -qam Soup; git rebase -q -X ours dev')

  const outlook = await shop.office.beforeUndo('second')
  expect(outlook).toEqual(isClash ? undefined : { losses: [], places: [file] })
  expect(shop.notesOf('ada')).toHaveLength(isClash ? 1 : 0)
  shop.office.act({ type: 'turn_undo', turnId: 'second' })
  const isOver = (): void =>
    expect(shop.office.state.turns.some(({ undone }) => undone) || shop.notesOf('ada').length).toBeTruthy()
  await vi.waitFor(isOver)
  expect(await readFile(file, 'utf8')).toBe(menu(expected))
  if (isClash) expect(shop.notesOf('ada').at(-1)).toContain('Nothing was undone: the same lines of menu.md')
  await shop.end('soup')
  expect(await shop.git('show', 'dev:menu.md')).toBe(menu(expected).trimEnd())
})
