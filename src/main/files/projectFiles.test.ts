/*
 * Checks how file searches rank what they find and which files they look through: in a plain
 * folder names decide what is skipped, in a repository git does.
 */
import { expect, test } from 'vitest'
import { temporaryProject } from '../../../test/kit/project'
import { searchFiles } from './projectFiles'

const files = {
  '.github/ci.yml': '',
  '.hidden/menu.md': '',
  'menu.md': '',
  'old/the-menu.md': '',
  'menus/soup.md': '',
  'm/e/n/u.txt': '',
  'node_modules/menu/index.js': '',
  'Größe.md': '',
}

test.each([
  ['men', ['menu.md', 'old/the-menu.md', 'menus/soup.md', 'm/e/n/u.txt']],
  ['GRÖ', ['Größe.md']],
  ['menuz', []],
])('%s finds the best files first', async (query, found) => {
  const { folder } = await temporaryProject({ files, git: false })
  expect(await searchFiles(folder, query)).toEqual(found)
  // Six of the eight, since `.hidden` and `node_modules` are skipped.
  expect(await searchFiles(folder, '')).toHaveLength(6)
})

test('in a repository, git says which files count', async () => {
  const project = await temporaryProject({
    files: { ...files, '.gitignore': 'node_modules\nold\n' },
  })
  const { folder } = project
  // Written before the first search, whose list is used again for 15 seconds.
  await project.write({ 'new menu.md': '', 'old/menu.md': '' })
  // The limit of 3 cuts off `menus/soup.md` and `m/e/n/u.txt`, which have the letters only in
  // order.
  expect(await searchFiles(folder, 'menu.', 3)).toEqual(['menu.md', '.hidden/menu.md', 'new menu.md'])
  expect(await searchFiles(folder, 'größe')).toEqual(['Größe.md'])
})
