/** The person tidies the work branch while cards are under way: amends, drops and resets what stands there. */
import { expect, test } from 'vitest'
import { branchDiff } from '../../../src/main/git/branchDiff'
import { NO_CHANGES_NOTE } from '../../../src/shared/board/doneNotes'
import { openShop, type Shop, shell } from '../../kit/branches'

const commit = (text: string): string => `echo ${text} > plan.md; git add plan.md; git commit -qm ${text}`
const onDev = { files: { 'menu.md': 'Bread\n' }, settings: { workBranch: 'dev' } }

const openOnDev = async (): Promise<Shop> => {
  const shop = await openShop(onDev)
  await shop.git('switch', '-qc', 'dev')
  await shell(shop.folder, commit('Old'))
  return shop
}

/** What a card's commit on dev changed. */
const changedBy = async (shop: Shop, id: string): Promise<readonly string[]> => {
  const { landedAs = '' } = shop.cardOf(id)
  const { files, commits } = await branchDiff(shop.folder, `${landedAs}^`, landedAs)
  expect(commits).toMatchObject([{ subject: id }])
  return files.map(({ path }) => path)
}

test.for([
  ['amends its newest commit', 'echo New > plan.md; git commit -qa --amend -m New', 'New'],
  ['takes it out', 'git reset -q --hard HEAD~1', undefined],
  [
    'drops it from below another',
    `echo 1 > other.md; git add other.md; git commit -qm Other; GIT_SEQUENCE_EDITOR='sed -i 1d' git rebase -qi HEAD~2`,
    undefined,
  ],
  [
    'drops it, and makes the branch anew',
    'git reset -q --hard HEAD~1; git switch -q main; git branch -D dev; git branch dev main',
    undefined,
  ],
] as const)('a card lands its own change alone after the person %s', async ([, line, plan]) => {
  const shop = await openOnDev()
  await shop.begin('sign', { 'sign.md': 'Open\n' })
  await shop.begin('soup', { 'menu.md': 'Soup\n' }, { assignee: 'ben' })
  await shop.inCheckout('soup', 'git commit -qam Soup')
  await shell(shop.folder, line)
  for (const id of ['sign', 'soup']) {
    await shop.end(id)
    expect(shop.cardOf(id)).toMatchObject({ column: 'done', landTries: undefined })
  }
  expect([await changedBy(shop, 'sign'), await changedBy(shop, 'soup')]).toEqual([['sign.md'], ['menu.md']])
  expect(await shell(shop.folder, 'git show dev:plan.md || true')).toBe(plan ?? '')
})

test('an agent that rebases on the branch by itself copies what was taken out, which stays out all the same', async () => {
  const shop = await openOnDev()
  await shell(shop.folder, `echo 1 > other.md; git add other.md; git commit -qm Other`)
  await shop.begin('soup', { 'menu.md': 'Soup\n' })
  await shell(
    shop.folder,
    'git reset -q --hard HEAD~2; echo 2 > third.md; git add third.md; git commit -qm Third',
  )
  await shop.inCheckout('soup', 'git commit -qam Soup; git rebase -q dev; echo More > more.md')
  expect(await shop.inCheckout('soup', 'git log --format=%s')).toBe('Soup\nOther\nOld\nThird\nFirst commit')
  await shop.end('soup')
  expect(await changedBy(shop, 'soup')).toEqual(['menu.md', 'more.md'])
})

test('an agent that merges the amended branch brings nothing back of what the person then reverts there', async () => {
  const shop = await openOnDev()
  await shop.begin('soup', { 'menu.md': 'Soup\n' })
  await shell(shop.folder, 'git commit -q --amend -m New')
  await shop.inCheckout('soup', 'git commit -qam Soup; git merge -q dev')
  await shell(shop.folder, 'git revert --no-edit HEAD')
  await shop.end('soup')
  expect(await changedBy(shop, 'soup')).toEqual(['menu.md'])
})

test('a card that changed nothing says so, whatever the person made of what it stands on', async () => {
  const shop = await openOnDev()
  await shop.begin('look')
  await shell(shop.folder, 'git commit -q --amend -m New')
  await shop.end('look')
  expect(shop.cardOf('look')).toMatchObject({ column: 'done', doneNote: NO_CHANGES_NOTE })
  expect(shop.cardOf('look').landedAs).toBeUndefined()
})

test('what an agent copies by a rebase isn’t its own, though a line beside it has changed and the person brings it back', async () => {
  const shop = await openOnDev()
  await shell(shop.folder, 'printf "1\\n2\\n3\\n" > list.md; git add list.md; git commit -qm List')
  await shell(shop.folder, 'sed -i s/1/one/ list.md; git commit -qam One; git tag one')
  await shop.begin('look')
  await shell(shop.folder, 'git reset -q --hard HEAD~1; sed -i s/3/three/ list.md; git commit -qam Three')
  await shop.inCheckout('look', 'git rebase -q dev')
  expect(await shop.inCheckout('look', 'git log -2 --format=%s')).toBe('One\nThree')
  await shell(shop.folder, 'git merge -q --no-edit one')
  await shop.end('look')
  expect(shop.cardOf('look')).toMatchObject({ column: 'done', doneNote: NO_CHANGES_NOTE })
  expect(shop.cardOf('look').landedAs).toBeUndefined()
})

test('an agent that resolves a conflict as it is told brings nothing back, then or later', async () => {
  const shop = await openOnDev()
  await shop.begin('soup', { 'menu.md': 'Soup\n' })
  await shell(shop.folder, 'git reset -q --hard HEAD~1; echo Fish > menu.md; git commit -qam Fish')
  await shop.end('soup')
  const [, rebase = ''] = /`(git rebase .+?)`/.exec(shop.cardOf('soup').description) ?? []
  await shop.run('soup')
  await shop.inCheckout(
    'soup',
    `${rebase} >&2; echo Fish soup > menu.md; git add menu.md; GIT_EDITOR=true git rebase --continue`,
  )
  expect(await shop.inCheckout('soup', 'git log --format=%s')).toBe('soup\nFish\nFirst commit')
  // What it was put on is amended in its turn.
  await shell(shop.folder, 'git commit -q --amend -m Trout')
  await shop.end('soup')
  expect(await shop.subjects()).toEqual(['soup', 'Trout', 'First commit'])
})

test('work that the person merged by hand and took back still lands', async () => {
  const shop = await openOnDev()
  await shop.begin('soup', { 'menu.md': 'Soup\n' })
  await shop.inCheckout('soup', 'git commit -qam Soup')
  const { branch } = shop.checkoutOf('soup')
  await shell(shop.folder, `git merge -q ${branch}; git reset -q --hard HEAD~1`)
  await shop.end('soup')
  expect(await shop.subjects()).toEqual(['soup', 'Old', 'First commit'])
  expect(await shop.git('show', 'dev:menu.md')).toBe('Soup')
})
