/*
 * Checks how an entry of `trusted-folders.json` in the older shape, with `brought` beside
 * `trusted`, is read: a no to the programs overrides the stored yes to the folder, while without
 * an answer `brought` is ignored.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../../test/kit/project'
import { setUserDataFolder } from '../../../shell/folders'
import { heldPrograms, isTrusted } from './folderTrust'

test.each([
  ['nobody had answered', { from: 'pull request 7' }, true, undefined],
  ['the person had said no', { from: 'pull request 7', mayRun: false }, false, { declined: true }],
])('a folder into which agents had brought programs, when %s', async (_, brought, trusted, held) => {
  const data = await temporaryFolder()
  setUserDataFolder(data)
  // One temporary folder both holds this file and is the folder asked about.
  writeFileSync(join(data, 'trusted-folders.json'), JSON.stringify({ [data]: { trusted: true, brought } }))
  expect(isTrusted(data)).toBe(trusted)
  expect(heldPrograms(data)).toEqual(held && { ...held, from: brought.from })
})
