import { beforeEach, expect, test, vi } from 'vitest'
import type { EditorDoc } from './documents'
import { docOf, editDoc, isUnsaved, loadDoc, reloadDoc, saveDoc } from './documents'
import { closeTab, openInEditor } from './tabs'

/** A disk whose answers come when the test says so. */
const disk = vi.hoisted(() => ({ text: '', mtime: 1, held: undefined as Promise<void> | undefined }))
vi.mock('../../app/state/api', () => ({
  api: {
    readFile: async (_project: string, path: string) => {
      const file = { path, content: disk.text, mtime: disk.mtime }
      await disk.held
      return file
    },
    writeFile: async (_project: string, _path: string, content: string, mtime?: number) => {
      await disk.held
      if (mtime !== undefined && mtime !== disk.mtime) throw new Error('CHANGED_ON_DISK')
      if (content.includes('full')) throw new Error('The disk is full.')
      disk.text = content
      disk.mtime += 1
      return disk.mtime
    },
  },
}))

const hold = (): (() => void) => {
  let release = (): void => undefined
  disk.held = new Promise(resolve => {
    release = () => {
      disk.held = undefined
      resolve()
    }
  })
  return release
}
const others = (text: string): void => {
  disk.text = text
  disk.mtime += 1
}
const doc = (): EditorDoc | undefined => docOf('p', 'a')

beforeEach(async () => {
  closeTab('p', 'a')
  openInEditor('p', 'a')
  others('one\r\n')
  await loadDoc('p', 'a')
})

test('what is read late never replaces what was typed meanwhile', async () => {
  others('two\n')
  const release = hold()
  const reads = [loadDoc('p', 'a'), loadDoc('p', 'a')]
  editDoc('p', 'a', 'mine\n')
  release()
  await Promise.all(reads)
  expect(doc()).toMatchObject({ text: 'mine\n', saved: 'one\n' })
  await loadDoc('p', 'a')
  expect(doc()?.text).toBe('mine\n')

  // The file that was read is the one that a save is held against.
  await saveDoc('p', 'a')
  expect([doc()?.conflict, disk.text]).toEqual([true, 'two\n'])
  await reloadDoc('p', 'a')
  expect(doc()).toEqual({ file: expect.anything(), text: 'two\n', saved: 'two\n' })
})

test('saves go one after the other, and typing goes on meanwhile', async () => {
  editDoc('p', 'a', 'first\n')
  const release = hold()
  const saves = [saveDoc('p', 'a')]
  await vi.waitFor(() => expect(disk.held).toBeDefined())
  editDoc('p', 'a', 'second\n')
  saves.push(saveDoc('p', 'a'))
  release()
  await Promise.all(saves)
  expect([doc()?.conflict, isUnsaved(doc()), disk.text]).toEqual([undefined, false, 'second\r\n'])
})

test('a second press of the same keys is no yes to losing what others wrote, and a failure keeps the text', async () => {
  others('theirs')
  editDoc('p', 'a', 'mine\n')
  await saveDoc('p', 'a')
  await saveDoc('p', 'a')
  expect([doc()?.conflict, disk.text]).toEqual([true, 'theirs'])
  await saveDoc('p', 'a', 'keep mine')
  expect([doc()?.conflict, disk.text]).toEqual([undefined, 'mine\r\n'])

  editDoc('p', 'a', 'full\n')
  expect(await saveDoc('p', 'a')).toMatchObject({ text: 'full\n', error: 'The disk is full.' })
  expect(isUnsaved(doc())).toBe(true)
  editDoc('p', 'a', 'less\n')
  await saveDoc('p', 'a')
  expect([doc()?.error, isUnsaved(doc())]).toEqual([undefined, false])
})

test('unsaved edits are there again when the page has loaded anew', async () => {
  const stored = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  })
  const diff = 'diff:working:b'
  await loadDoc('p', diff, 'b')
  editDoc('p', diff, 'mine too\n')
  editDoc('p', 'a', 'mine\n')
  await vi.waitFor(() => expect(stored.size).toBe(1), 2000)
  vi.resetModules()
  const again = await import('./documents')
  expect(again.docOf('p', diff)).toMatchObject({ file: { path: 'b' }, text: 'mine too\n' })
  again.editDoc('p', diff, 'one\n')
  expect(again.docOf('p', 'a')).toMatchObject({ text: 'mine\n', saved: 'one\n' })
  await again.saveDoc('p', 'a')
  expect(disk.text).toBe('mine\r\n')
  await vi.waitFor(() => expect(stored.size).toBe(0), 2000)
})
