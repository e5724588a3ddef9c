import { lstatSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test, vi } from 'vitest'
import { readCodemap, refreshCodemap } from '../../../src/main/code/map/codemap'
import { temporaryProject } from '../../kit/project'
import { openTeam } from '../../kit/team'

const FILES = {
  '.gitignore': 'legacy/\n*.spec.ts\n!keep.spec.ts\n/top/**/x.js\n',
  'src/menu.ts': '/** The menu. */\nexport const menu = () => 1\n',
  'src/legacy/old.ts': '',
  'top/a/b/x.js': '',
  'a.spec.ts': '',
  'dist/menu.js': '',
  'package-lock.json': '{}',
  'made.ts': '// @generated\n',
  'long.js': 'x'.repeat(1500),
  'large.js': 'x\n'.repeat(300_000),
  'picture.c': 'a\0b',
}

describe.each([true, false])('in a repository: %s', git => {
  test('only what changed is parsed, and nothing is written while nothing did', async () => {
    const project = await temporaryProject({ files: FILES, git })
    const dataDir = join(project.folder, '.halvo')
    const parsed = async () => (await refreshCodemap(project.folder, dataDir))?.parsed
    expect(await parsed()).toEqual(['src/menu.ts'])
    expect(readCodemap(dataDir)).toMatch(/alone\.\n\n## src\n\n- menu.ts — The menu. → menu\(\)\n$/)

    const written = () => ['codemap.md', 'codemap.cache.json'].map(name => statSync(join(dataDir, name)).ino)
    const before = written()
    expect([await parsed(), written()]).toEqual([[], before])

    await project.write({ 'src/cart.py': '# The cart.' })
    expect(await parsed()).toEqual(['src/cart.py'])
    await project.write({ '.halvo/codemap.cache.json': '{"version":1,"files":{"src/cart.py":{"hash":1}' })
    expect(await parsed()).toEqual(['src/cart.py', 'src/menu.ts'])
    if (git) expect(await project.git('status', '--short')).toBe('?? src/cart.py')
  })
})

test('links that a clone brings are neither read nor written through, also below the top of a repository', async () => {
  const outside = await temporaryProject({ files: { profile: '# A secret.\n' }, git: false })
  const project = await temporaryProject({ files: { 'shop/a.ts': '', 'shop/.halvo/.keep': '' } })
  const root = join(project.folder, 'shop')
  const links = { 'key.sh': 'profile', '.halvo/codemap.md': 'profile', '.halvo/codemap.cache.json': 'new' }
  for (const [name, to] of Object.entries(links)) symlinkSync(join(outside.folder, to), join(root, name))
  symlinkSync('/dev/zero', join(root, 'zero.js'))

  expect(readCodemap(join(root, '.halvo'))).toBeUndefined()
  expect((await refreshCodemap(root, join(root, '.halvo')))?.parsed).toEqual(['a.ts'])
  expect(await outside.read('profile')).toBe('# A secret.\n')
  expect(lstatSync(join(root, '.halvo/codemap.cache.json')).isFile()).toBe(true)
  expect(await project.git('status', '--short')).toBe('?? shop/key.sh\n?? shop/zero.js')
})

test('an opened project has its map in the prompt, and a card in Done brings it up to date', async () => {
  const { office } = await openTeam({ held: true, files: { 'src/menu.ts': FILES['src/menu.ts'] } })
  const prompt = () => office.systemPromptFor(office.mustGet('ada').config)
  await vi.waitFor(() => expect(prompt()).toContain('### src\n\n- menu.ts — The menu.'))
  writeFileSync(join(office.folder, 'src/cart.ts'), '// The cart.')
  office.saveCard({ id: 'cart', title: 'Cart', column: 'todo' })
  office.act({ type: 'card_move', id: 'cart', column: 'done' })
  await vi.waitFor(() => expect(prompt()).toContain('- cart.ts — The cart.'))
})
