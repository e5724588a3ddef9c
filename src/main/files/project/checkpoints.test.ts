/*
 * Takes files through keeping, editing and restoring on a real disk, with a new store and a new
 * project for each test. The results of `saveOriginal`, `saveOriginalContent` and `restore` are
 * checked along with the files themselves, as callers rely on both. `others` lists what lies
 * beside 'a.sh', so a temporary copy left behind in the project shows up.
 */
import type * as NodeFs from 'node:fs'
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../test/kit/project'
import { prune, restore, saveOriginal, saveOriginalContent } from './checkpoints'

// Vitest moves this call above the imports, so the code under test gets the wrapped `copyFileSync`
// too. It does the real work until a test replaces a single call.
vi.mock('node:fs', async original => {
  const fs = await original<typeof NodeFs>()
  return { ...fs, copyFileSync: vi.fn(fs.copyFileSync) }
})

let folder: string
let project: string
let file: string
const errors = vi.spyOn(console, 'error').mockImplementation(() => {})

beforeEach(async () => {
  // This folder isn't there yet: saving has to create it, and pruning has to cope without it.
  folder = join(await temporaryFolder(), 'checkpoints', 'state')
  project = await temporaryFolder()
  file = join(project, 'a.sh')
  errors.mockClear()
})

const others = () => readdirSync(project).filter(name => name !== 'a.sh')

test('a file goes back to what it was before the first edit of the turn', () => {
  writeFileSync(file, 'first', { mode: 0o755 })
  expect(saveOriginal(folder, 't1', file)).toBe(true)
  writeFileSync(file, 'second')
  // The slot of 't1' is filled already, so this answers true without copying 'second'. The text on
  // the next line is ignored for the same reason.
  expect(saveOriginal(folder, 't1', file)).toBe(true)
  expect(saveOriginalContent(folder, 't1', file, 'as a diff tells it')).toBe(true)
  expect(saveOriginal(folder, 't2', file)).toBe(true)
  writeFileSync(file, 'third')
  // Undo runs from the newest turn back: 't2' holds 'second', and 't1' still holds 'first'.
  expect(restore(folder, 't2', [{ path: file, existed: true }])).toEqual([file])
  expect(readFileSync(file, 'utf8')).toBe('second')
  // With the file gone there is no mode to take over, so 0o755 has to come from the kept copy.
  rmSync(file)
  expect(restore(folder, 't1', [{ path: file, existed: true }])).toEqual([file])
  expect(readFileSync(file, 'utf8')).toBe('first')
  expect(statSync(file).mode & 0o777).toBe(0o755)
  expect(others()).toEqual([])
})

test('a new file is deleted, also when only its diff was seen', () => {
  // Its folder doesn't exist either, and deleting a file that isn't there still counts as put
  // back.
  const second = join(project, 'below', 'b.ts')
  expect(saveOriginal(folder, 't1', file)).toBe(false)
  expect(saveOriginalContent(folder, 't1', second, undefined)).toBe(false)
  writeFileSync(file, 'new')
  // The marker from the first call stands, so the turn's own 'new' isn't mistaken for an original.
  expect(saveOriginal(folder, 't1', file)).toBe(false)
  const files = [file, second].map(path => ({ path, existed: false }))
  expect(restore(folder, 't1', files)).toEqual([file, second])
  expect(existsSync(file)).toBe(false)
})

test('a text from a diff keeps the mode of its file, and a link stays a link', () => {
  writeFileSync(file, 'new')
  chmodSync(file, 0o755)
  const link = join(project, 'link')
  symlinkSync('a.sh', link)
  // The slot is named after the link's path, but the text goes to the file the link points to.
  // Renaming onto the link itself would replace it.
  expect(saveOriginalContent(folder, 't1', link, 'old')).toBe(true)
  expect(restore(folder, 't1', [{ path: link, existed: true }])).toEqual([link])
  expect(readFileSync(file, 'utf8')).toBe('old')
  expect(statSync(file).mode & 0o777).toBe(0o755)
  expect(others()).toEqual(['link'])
})

test('what can’t be kept is left out, and Undo tells what it put back', () => {
  writeFileSync(file, '')
  // This stretches the empty file to one byte over the limit. Exactly 5 MiB is still kept, as the
  // test further down shows.
  truncateSync(file, 5 * 1024 ** 2 + 1)
  expect(saveOriginal(folder, 't1', file)).toBeUndefined()
  expect(saveOriginal(folder, 't1', project)).toBeUndefined()
  truncateSync(file, 5 * 1024 ** 2)
  expect(saveOriginal(folder, 't1', file)).toBe(true)
  const gone = join(project, 'gone')
  const blocked = join(project, 'blocked')
  expect(saveOriginalContent(folder, 't1', blocked, 'old')).toBe(true)
  // A folder with something in it can't be replaced by a rename. The copy made beside it must then
  // be removed again.
  mkdirSync(join(blocked, 'folder'), { recursive: true })
  const files = [gone, blocked, file].map(path => ({ path, existed: true }))
  // Nothing was kept for `gone`, neither a copy nor a marker, so it is left out both times.
  expect(restore(folder, 't1', [...files, { path: gone, existed: false }])).toEqual([file])
  expect(others()).toEqual(['blocked'])
  expect(restore(folder, 'unknown', files)).toEqual([])
})

test('a full disk leaves no half copy, neither here nor there', () => {
  // Fails one call after writing part of the copy; the next call copies for real.
  const fill = () =>
    vi.mocked(copyFileSync).mockImplementationOnce((_, copy) => {
      writeFileSync(copy, 'ha')
      throw new Error('ENOSPC')
    })
  const files = [{ path: file, existed: true }]
  writeFileSync(file, 'half')
  fill()
  expect(saveOriginal(folder, 't1', file)).toBeUndefined()
  // The half copy never got the slot's name, so there is nothing to restore, and no error is
  // logged.
  expect(restore(folder, 't1', files)).toEqual([])
  expect(saveOriginal(folder, 't2', file)).toBe(true)
  writeFileSync(file, 'new')
  fill()
  expect(restore(folder, 't2', files)).toEqual([])
  expect(readFileSync(file, 'utf8')).toBe('new')
  expect(others()).toEqual([])
  // One for the failed save and one for the failed restore.
  expect(errors).toHaveBeenCalledTimes(2)
  expect(restore(folder, 't2', files)).toEqual([file])
})

test('only the turns to keep stay', () => {
  prune(folder, new Set())
  // The file doesn't exist, so each turn's folder holds just a marker, which is enough for
  // pruning.
  for (const turn of ['recorded', 'running', 'old']) saveOriginal(folder, turn, file)
  prune(folder, new Set(['recorded', 'running', 'not there']))
  expect(readdirSync(folder).toSorted()).toEqual(['recorded', 'running'])
})
