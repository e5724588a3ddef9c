/** Undoing one turn in files where others' work has landed since: on a card's branch, and in the project's folder. */
import { existsSync } from 'node:fs'
import { readFile, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { LARGEST_FILE } from '../../../src/main/files/project/checkpoints'
import { headOf } from '../../../src/main/git/headOf'
import { openShop, type Shop, shell, writeFiles } from '../../kit/branches'

const MENU = ['Bread', '', 'Soup', '', 'Fish', '']
const menu = (change: Readonly<Record<string, string>>): string =>
  MENU.map(line => change[line] ?? line).join('\n')

/** An agent writes a file where its card works, or else in the project's folder, in a turn that can be undone. */
const edit = async (
  shop: Shop,
  [file, text]: readonly [string, string],
  { card, meanwhile }: { readonly card?: string; readonly meanwhile?: () => Promise<unknown> } = {},
): Promise<string> => {
  const folder = card ? shop.checkoutOf(card).path : shop.folder
  const ofCard = card && { taskId: shop.taskOf(card).id, head: await headOf(folder) }
  const turn = { id: `${card} ${file}`, files: new Map(), startedAt: Date.now(), ...ofCard }
  shop.office.rememberOriginal(turn, join(folder, file))
  await writeFile(join(folder, file), text)
  await meanwhile?.()
  shop.office.recordTurn(shop.office.mustGet('ada'), turn)
  return turn.id
}

test.for(['the end of the turn', 'its middle, by the agent itself'])(
  'what others have landed stays on a card’s branch that took it in after %s',
  async when => {
    const shop = await openShop({ files: { 'menu.md': menu({}), 'sign.md': 'Open\n' } })
    await shop.begin('soup')
    const { path } = shop.checkoutOf('soup')
    const takeIn = async (): Promise<void> => {
      await shop.finish('other', { 'menu.md': menu({ Fish: 'Trout' }) }, { assignee: 'ben' })
      await shell(path, 'git commit -qam Soup; git merge -q --no-edit dev')
    }
    const sign = await edit(shop, ['sign.md', 'Closed\n'], { card: 'soup' })
    const isAmid = when.includes('middle')
    const soup = await edit(shop, ['menu.md', menu({ Soup: 'Hot soup' })], {
      card: 'soup',
      ...(isAmid && { meanwhile: takeIn }),
    })
    if (!isAmid) await takeIn()

    await shop.office.undoByHand(soup)
    expect(shop.notesOf('ada')).toEqual([
      "Nothing was undone: “menu.md” changed in dev since, and the card's branch has that too.",
    ])
    await shop.office.undoByHand(sign)
    expect(await readFile(join(path, 'sign.md'), 'utf8')).toBe('Open\n')
    await shop.end('soup')
    expect(await shop.git('show', 'dev:menu.md')).toBe(menu({ Soup: 'Hot soup', Fish: 'Trout' }).trimEnd())
  },
)

test.for([
  ['stays there', 'dev', { Bread: 'Rolls', Fish: 'Trout' }],
  ['is in nobody’s way on another branch', 'main', {}],
] as const)('what a card has landed after a turn in the project’s folder %s', async ([, branch, left]) => {
  const shop = await openShop({ files: { 'menu.md': menu({}) } })
  await shop.git('checkout', '-q', '-B', branch)
  const rolls = await edit(shop, ['menu.md', menu({ Bread: 'Rolls' })])
  await shop.git('commit', '-qam', 'Rolls')
  await shop.begin('fish')
  const text = await readFile(join(shop.checkoutOf('fish').path, 'menu.md'), 'utf8')
  await edit(shop, ['menu.md', text.replace('Fish', 'Trout')], { card: 'fish' })
  await shop.end('fish')
  expect(await shop.git('show', 'dev:menu.md')).toContain('Trout')

  await shop.office.undoByHand(rolls)
  expect(await readFile(join(shop.folder, 'menu.md'), 'utf8')).toBe(menu(left))
  expect(shop.notesOf('ada')).toEqual(
    branch === 'dev'
      ? ['Nothing was undone: “fish” has landed in the same files since, and would be lost there.']
      : [],
  )
})

test('what a card lands stays in the project’s folder though a turn there is undone before the landing has ended', async () => {
  const shop = await openShop({ files: { 'menu.md': menu({}) } })
  const { office } = shop
  await shop.git('checkout', '-q', '-B', 'dev')
  const rolls = await edit(shop, ['menu.md', menu({ Bread: 'Rolls' })])
  await shop.git('commit', '-qam', 'Rolls')
  await shop.begin('fish')
  await edit(shop, ['menu.md', menu({ Bread: 'Rolls', Fish: 'Trout' })], { card: 'fish' })
  let undoing: Promise<void> | undefined
  office.pushLanded = async () => {
    undoing = office.undoByHand(rolls)
    await pause(300)
  }
  await shop.end('fish')
  await undoing
  expect(await readFile(join(shop.folder, 'menu.md'), 'utf8')).toBe(menu({ Bread: 'Rolls', Fish: 'Trout' }))
  expect(shop.notesOf('ada')).toEqual([expect.stringContaining('“fish” has landed in the same files since')])
})

test('what an agent deletes through a link in its checkout is asked about, or comes back, as by its whole path', async () => {
  const shop = await openShop({ files: { '.gitignore': 'data\n' } })
  const { office, folder } = shop
  const small = join(folder, 'data/small.csv')
  await writeFiles(folder, {
    'data/small.csv': '1',
    'data/raw/big.csv': 'x'.repeat(LARGEST_FILE + 1),
    'node_modules/x/big.js': 'x'.repeat(LARGEST_FILE + 1),
  })
  await shop.begin('count')
  const { path } = shop.checkoutOf('count')
  await symlink(join(folder, 'data'), join(path, 'data'))
  const agent = office.mustGet('ada')
  const taskId = shop.taskOf('count').id
  const turn = await office.newTurn(agent, { prompt: '', source: 'task', taskId })
  agent.turn = turn
  const scene = office.sceneOf(agent)
  const asked = (command: string) => office.losesFiles(agent, { command }, scene)
  for (const command of ['rm data/raw/big.csv', 'rm -rf data/raw', 'rm -f data/raw/*.csv'])
    expect([command, asked(command)]).toEqual([command, ['big.csv']])
  for (const command of ['rm data', 'rm -rf node_modules/x'])
    expect([command, asked(command)]).toEqual([command, undefined])

  const command = 'rm data/small.csv'
  office.keepAtStake(turn, 'call', { command }, scene)
  await shell(path, command)
  office.settleAtStake(turn, 'call')
  agent.turn = undefined
  office.recordTurn(agent, turn)
  expect(existsSync(small)).toBe(false)
  office.undoTurn(turn.id)
  expect(await readFile(small, 'utf8')).toBe('1')
})
