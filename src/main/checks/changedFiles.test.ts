/*
 * Runs `changedFiles` on real temporary repositories, to see which paths it keeps, how it writes
 * them and what it does with a base that git can't use.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryProject } from '../../../test/kit/project'
import { changedFiles } from './changedFiles'

const named = (...paths: readonly string[]) => Object.fromEntries(paths.map(path => [path, path]))

test('names what is new, edited or renamed as it is on disk', async () => {
  const { folder, write, git } = await temporaryProject({ files: named('edited.ts', 'old.ts', 'gone.ts') })
  await git('mv', 'old.ts', 'new.ts')
  await git('rm', 'gone.ts')
  // The arrow and the quotes would be misread if git quoted names or reported renames as pairs. Of
  // the paths that begin with a dot, only those in `.github` stay.
  await write({ 'edited.ts': '', ...named('a -> "é".ts', '.github/ci.yml', '.env', 'x/node_modules/y.js') })
  expect((await changedFiles(folder)).files).toEqual(['.github/ci.yml', 'a -> "é".ts', 'edited.ts', 'new.ts'])
})

test('adds the commits since the base branch, also in a folder within the repository', async () => {
  const { folder, write, git } = await temporaryProject()
  await git('switch', '--create', 'card')
  await write(named('café/committed.ts', 'elsewhere.ts'))
  await git('add', '--all')
  await git('commit', '--message', 'Work')
  await write(named('café/open.ts', 'open.ts'))
  // Paths count from the folder asked about, so the two files beside `café` are missing.
  expect(await changedFiles(join(folder, 'café'), 'main')).toEqual({
    files: ['committed.ts', 'open.ts'],
    baseUnknown: false,
  })
})

test.each(['main; touch planted', '--output=planted'])('the base %j is only a name', async base => {
  const { folder } = await temporaryProject({ files: {} })
  expect(await changedFiles(folder, base)).toEqual({ files: [], baseUnknown: true })
  // A shell or a git option taking effect would have left a file named `planted`.
  expect(await readdir(folder)).toEqual(['.git'])
})
