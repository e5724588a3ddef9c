/*
 * Checks the search in files against real temporary projects, with ripgrep and with git's grep in
 * its place. Both have to give the same matches for the same query. The last test is about files
 * that can't be read and about the limits on matches.
 */
import { chmod, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { temporaryProject } from '../../../test/kit/project'
import { searchInFiles } from './searchInFiles'

/**
 * Vitest moves `vi.mock` above the imports, so the state that its factory uses has to be hoisted
 * too.
 */
const program = vi.hoisted(() => ({ isThere: true }))
vi.mock('@vscode/ripgrep', async original => {
  const { rgPath } = await original<{ readonly rgPath: string }>()
  return {
    // A getter, so that each search asks anew: when it throws, `searchInFiles` falls back to git's
    // grep.
    get rgPath() {
      if (!program.isThere) throw new Error('No program for this system')
      return rgPath
    },
  }
})
beforeEach(() => {
  program.isThere = true
})

/**
 * The first name looks like a path with a line number, which only the zero byte after the path
 * tells apart.
 */
const files = {
  'a:12:b\\c.txt': 'one\nA Needle here\r\n',
  '.github/ci.yml': 'needle',
  '.halvo/board.json': 'needle',
  '.gitignore': 'ignored',
  'ignored/a.txt': 'needle',
  'long.txt': `  needle${'x'.repeat(100_000)}\nneedle.`,
}

test.each([true, false])('finds texts exactly, with its own program: %s', async isThere => {
  program.isThere = isThere
  const project = await temporaryProject({ files })
  await project.write({ 'untracked.txt': 'needle(s)' })
  const { folder } = project
  const found = async (...[query, options]: [string, object?]) =>
    (await searchInFiles(folder, query, options)).map(({ path, line }) => `${path} ${line}`).toSorted()

  expect(await found('needle')).toEqual([
    '.github/ci.yml 1',
    'a:12:b\\c.txt 2',
    'long.txt 1',
    'long.txt 2',
    'untracked.txt 1',
  ])
  expect(await found('Needle', { caseSensitive: true })).toEqual(['a:12:b\\c.txt 2'])
  expect(await found('needle(s)')).toEqual(['untracked.txt 1'])
  expect(await found('^needle.?$', { regex: true })).toEqual(['.github/ci.yml 1', 'long.txt 2'])
  expect(await found('needle(', { regex: true })).toEqual([])
  // Taken as a text to find, not as an option of the program.
  expect(await found('--version')).toEqual([])
  expect(await found('  ')).toEqual([])

  const texts = (await searchInFiles(folder, 'needle')).map(({ text }) => text)
  expect(texts).toContain('A Needle here')
  // The first line of `long.txt` has over 100,000 characters and is cut.
  expect(Math.max(...texts.map(text => text.length))).toBe(300)
})

test('what can’t be read or is too much takes nothing away from the rest', async () => {
  const many = Object.fromEntries(
    Array.from({ length: 20 }, (_, at) => [`many/${at}.txt`, 'needle\n'.repeat(80)]),
  )
  const { folder } = await temporaryProject({
    files: { ...many, 'one.txt': 'pin', 'two.txt': 'pin' },
    git: false,
  })
  await symlink('nowhere', join(folder, 'broken'))
  await chmod(join(folder, 'two.txt'), 0)
  // File modes don't stop a superuser, who finds `two.txt` as well, so only `one.txt` is asked
  // for.
  expect(await searchInFiles(folder, 'pin')).toContainEqual({ path: 'one.txt', line: 1, text: 'pin' })

  const found = await searchInFiles(folder, 'needle')
  // Of 1,600 matching lines, 50 from each of the 20 files would leave 1,000, and the search ends
  // at 500.
  expect(found).toHaveLength(500)
  const inOneFile = found.filter(({ path }) => path === found[0]?.path)
  expect(inOneFile).toHaveLength(50)
})
