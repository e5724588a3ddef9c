/*
 * Tries reads and writes, at once and by promise, on one folder that is made once for all tests.
 * Its names lead to files inside, out of it, in a circle, to a device or to a pipe. The order
 * counts: reading expects `hello` in `notes`, which the writing test replaces.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test, vi } from 'vitest'
import { atEnd } from '../../../test/kit/cleanup'
import { temporaryFolder } from '../../../test/kit/project'
import {
  placeInFolder,
  readInFolder,
  readInFolderSoon,
  textInFolder,
  textInFolderSoon,
  writeInFolder,
  writeInFolderSoon,
} from './inFolder'

let home: string
/** Itself reached through a link, as temporary folders are on some systems. */
let folder: string

beforeAll(async () => {
  home = await temporaryFolder()
  folder = join(home, 'linked')
  mkdirSync(join(home, 'clone/.git'), { recursive: true })
  symlinkSync('clone', folder)
  for (const file of ['key', 'clone/notes', 'clone/.git/config']) writeFileSync(join(home, file), 'hello')
  // `later` leads to a name outside that doesn't exist yet, so a write that followed it would make
  // a file there.
  const links = {
    near: 'notes',
    key: '../key',
    up: '..',
    zero: '/dev/zero',
    later: '../later',
    loop: 'loop',
    git: '.git',
  }
  for (const [name, target] of Object.entries(links)) symlinkSync(target, join(folder, name))
  // Opening a pipe that nobody writes to would normally wait without end.
  execFileSync('mkfifo', [join(folder, 'pipe')])
})

test('a file in the folder is read, whole or in part', async () => {
  // A whole path may go through the link or name the real folder. The limit of 5 just fits the
  // five bytes.
  for (const path of ['notes', 'near', '.git/config', join(folder, 'notes'), join(home, 'clone/notes')]) {
    expect([textInFolder(folder, path, 5), await textInFolderSoon(folder, path, 5)]).toEqual([
      'hello',
      'hello',
    ])
  }
  expect(textInFolder(folder, 'notes', { first: 2 })).toBe('he')
  // A `first` beyond the file's size gives what there is, without zeros behind it.
  expect(await textInFolderSoon(folder, 'notes', { first: 99 })).toBe('hello')
})

/**
 * `git/config` is refused though the link stays inside, while `.git/config` under its own name can
 * be read.
 */
const REFUSED = [
  ...['key', '../key', 'up/key', 'up/new/file', 'zero', 'later', 'loop', 'git/config'].map(path => [
    path,
    'leads out',
  ]),
  ...['pipe', '.git'].map(path => [path, "isn't a regular file"]),
]

// The three added rows hold for reading only: a write may make a missing file, and `notes` is
// refused just for having 5 bytes where 4 are allowed.
test.each([...REFUSED, ['gone', "doesn't exist"], ['notes/x', "doesn't exist"], ['notes', 'too large']])(
  '%s is not read: %s',
  async (path, why) => {
    expect(() => readInFolder(folder, path, 4)).toThrow(why)
    await expect(readInFolderSoon(folder, path, 4)).rejects.toThrow(why)
    expect(textInFolder(folder, path, 4) ?? (await textInFolderSoon(folder, path, 4))).toBeUndefined()
  },
)

test('a write stays in the folder', async () => {
  for (const [path = '', why] of REFUSED) {
    expect(() => writeInFolder(folder, path, 'x')).toThrow(why)
    await expect(writeInFolderSoon(folder, path, 'x')).rejects.toThrow(why)
  }
  // A write that had followed `later` or `up/new/file` would show here as a further name.
  expect(readdirSync(home).toSorted()).toEqual(['clone', 'key', 'linked'])
  writeInFolder(folder, 'new/deep/file', 'one')
  // Writing to the link `near` changes `notes`, where it leads.
  await writeInFolderSoon(folder, 'near', 'two')
  const read = (path: string): string => readFileSync(join(home, path), 'utf8')
  expect(['clone/new/deep/file', 'clone/notes', 'key'].map(read)).toEqual(['one', 'two', 'hello'])
})

test('a folder that comes just as it is looked for leads nowhere else', () => {
  const look = realpathSync.native
  const looks = vi.spyOn(realpathSync, 'native').mockImplementation(path => {
    try {
      return look(path)
    } catch (error) {
      // The look still fails, but the folder is there right afterwards. The answer must be the
      // real place all the same.
      mkdirSync(path)
      throw error
    }
  })
  atEnd(() => looks.mockRestore())
  expect(placeInFolder(folder, 'made')).toBe(join(home, 'clone/made'))
})
