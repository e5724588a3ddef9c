/** A repository whose hook takes only messages such as "fix: the price", and merges. */
import { expect, test } from 'vitest'
import { promote } from '../../../src/main/checks/promote'
import { checkoutBranch } from '../../../src/main/git/branches'
import { openShop, type Shop, writeFiles, writeHook } from '../../kit/branches'

/**
 * The hook is written after openShop has made "First commit", a subject that the rule would
 * refuse. It tests the first line of the message file, whose path git hands it as "$1".
 */
const openStrict = async (): Promise<Shop> => {
  const shop = await openShop({ files: { 'menu.md': 'Bread\n' } })
  await writeHook(
    shop,
    'commit-msg',
    'head -1 "$1" | grep -qE "^(feat|fix|docs|chore): [a-z]|^Merge " || { echo "Say what kind of change it is"; exit 1; }',
  )
  return shop
}

test("a card lands under its agent's own words, or says that its title has to change", async () => {
  const shop = await openStrict()
  await shop.begin('Write soup', { 'soup.md': 'Soup\n' })
  // The checkout ends with "Soup" committed and "Hot" uncommitted. Both have to land as one commit
  // under the agent's subject, so subjects() has two entries and dev holds "Hot".
  await shop.inCheckout(
    'Write soup',
    'git add soup.md; git commit -qm "docs: write soup"; echo Hot > soup.md',
  )
  await shop.end('Write soup')
  expect(await shop.subjects()).toEqual(['docs: write soup', 'First commit'])
  expect(await shop.git('show', 'dev:soup.md')).toBe('Hot')

  // The test makes no commit in the checkout this time, so the title has to serve as the message.
  // "Write fish" has no type before a colon, and what the hook echoes ends up as the detail.
  await shop.finish('Write fish', { 'fish.md': 'Fish\n' })
  expect(shop.cardOf('Write fish')).toMatchObject({
    column: 'review',
    landError: {
      reason: "Your project's rule for commit messages refuses this card's title.",
      detail: 'Say what kind of change it is',
      titleRefused: true,
    },
  })
  shop.office.act({ type: 'card_save', card: { id: 'Write fish', title: 'docs: write fish' } })
  await shop.columnIs('Write fish', 'done')
  expect((await shop.subjects())[0]).toBe('docs: write fish')
})

test("the person's edits and the work branch's promote are committed in words that the rule takes", async () => {
  const shop = await openStrict()
  await shop.git('switch', '-qc', 'dev')
  await shop.begin('fix: the price', { 'menu.md': 'Bread 4\n' })
  await shop.write({ 'menu.md': 'Bread\n\n\n\nMine\n' })
  await shop.end('fix: the price')
  await shop.office.saveEditsAndMerge('fix: the price')
  expect((await shop.subjects())[0]).toBe('chore: your edits before fix: the price')

  await shop.write({ 'menu.md': 'Rolls\n' })
  await checkoutBranch(shop.folder, 'main', 'commit')
  expect((await shop.subjects())[0]).toBe('chore: work in progress on dev, before switching to main')
  // The merge subject passes by the "^Merge " half of the hook's pattern. The callback makes the
  // test fail if promote calls it.
  await promote(shop.folder, shop.office.settings, [], () => expect.unreachable(), 'merge')
  expect(await shop.git('log', '-1', '--format=%s', 'main')).toBe("Merge branch 'dev' into main")

  // A hook that looks at the change isn't asked twice.
  await writeHook(shop, 'pre-commit', 'echo x >> .git/asked; exit 1')
  await shop.write({ 'menu.md': 'Cake\n' })
  // The hook appends an x per run before it refuses, so a single line shows that the commit was
  // tried once.
  await expect(checkoutBranch(shop.folder, 'dev', 'commit')).rejects.toThrow()
  expect(await shop.read('.git/asked')).toBe('x\n')
})

test('a card that takes in what somebody else wrote names them', async () => {
  const shop = await openShop()
  await shop.begin('menu', { 'soup.md': 'Soup\n' })
  // The second commit has nothing new to take in, hence --allow-empty. Two commits by the same
  // author must give one trailer, not two.
  for (const way of ['', '--allow-empty'])
    await shop.inCheckout('menu', `git add .; git commit -qm Soup --author 'Kim <kim@shop.example>' ${way}`)
  await writeFiles(shop.checkoutOf('menu').path, { 'fish.md': 'Fish\n' })
  await shop.end('menu')
  await shop.columnIs('menu', 'done')
  expect((await shop.git('log', '-1', '--format=%B', 'dev')).trim()).toBe(
    'menu\n\nCo-authored-by: Kim <kim@shop.example>',
  )
})
