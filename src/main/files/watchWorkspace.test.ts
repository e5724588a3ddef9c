/*
 * Changes real folders and waits for what the watcher tells: a set of names directly below the
 * data folder, such as board.json or notes, with the changes of a burst gathered into one call.
 * The watch has to outlast the removal and return of the folders it looks at.
 */
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { atEnd } from '../../../test/kit/cleanup'
import { temporaryFolder } from '../../../test/kit/project'
import { QUIET_MS, watchWorkspace } from './watchWorkspace'

const pause = (ms: number): Promise<void> => new Promise(resolve => setTimeout(resolve, ms))

test('a burst of changes is told once, even after the whole data folder was replaced', async () => {
  const folder = await temporaryFolder()
  const data = join(folder, '.halvo')
  const changes: (readonly string[])[] = []
  atEnd(watchWorkspace(folder, changed => changes.push([...changed].toSorted())).end)

  writeFileSync(join(data, 'claims.json'), '{}')
  writeFileSync(join(data, 'board.json.57.tmp'), '{}')
  // Gives a wrong telling time to arrive: neither claims.json nor a temporary file may be told.
  await pause(400)
  expect(changes).toEqual([])

  mkdirSync(join(data, 'notes'))
  for (let at = 0; at < 10; at++) writeFileSync(join(data, 'notes', `${at}.md`), '')
  writeFileSync(join(data, 'board.json'), '{}')
  await vi.waitFor(() => expect(changes).toEqual([['board.json', 'notes']]))

  // As a checkout does.
  mkdirSync(join(folder, 'other', 'notes'), { recursive: true })
  rmSync(data, { recursive: true })
  renameSync(join(folder, 'other'), data)
  await vi.waitFor(() => expect(changes).toHaveLength(2))
  // Shows that the watch follows the new folder and not the one that was removed.
  writeFileSync(join(data, 'notes', 'new.md'), '')
  await vi.waitFor(() => expect(changes[2]).toEqual(['notes']))
})

test.each([
  ['data', '.halvo'],
  ['project’s', '.'],
])('the watch goes on when the %s folder is back after a while', async (_, gone) => {
  const folder = await temporaryFolder()
  const notes = join(folder, '.halvo', 'notes')
  const told = vi.fn<(changed: ReadonlySet<string>) => void>()
  atEnd(watchWorkspace(folder, told).end)
  rmSync(join(folder, gone), { recursive: true })
  // Lets the tellings of the removal pass, so that clearing the mock leaves just what follows the
  // return.
  await pause(2 * QUIET_MS)
  told.mockClear()
  mkdirSync(notes, { recursive: true })
  // Nothing called agents is made here, so the return is told with more names than the folder
  // holds.
  await vi.waitFor(() => expect(told.mock.lastCall?.[0]).toContain('agents'))
  writeFileSync(join(notes, 'new.md'), '')
  await vi.waitFor(() => expect(told).toHaveBeenLastCalledWith(new Set(['notes'])))
})
