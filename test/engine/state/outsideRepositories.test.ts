/** The name that git gives outside a repository is kept for all projects, so no other test may come before this one. */
import { existsSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { delimiter, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { MAP_FILE } from '../../../src/main/code/map/mapFiles'
import { setEnvironment } from '../../kit/cleanup'
import { openOffice } from '../../kit/office'
import { temporaryFolder, temporaryProject } from '../../kit/project'
test('outside any repository, git is asked for the person alone, and once for all projects', async () => {
  const folder = await temporaryFolder()
  const log = join(folder, 'asked')
  // This script logs each call's arguments as one line and answers Ada whatever it is asked, so
  // the log shows both how often git ran and what for.
  await writeFile(join(folder, 'git'), `#!/bin/sh\necho "$*" >> '${log}'\necho Ada\n`, { mode: 0o755 })
  setEnvironment({ PATH: [folder, process.env.PATH].join(delimiter) })
  // The two projects open side by side, so the second may ask while the first answer is still on
  // its way, and that too must not start git again.
  const opened = await Promise.all(
    [1, 2].map(async () => openOffice(await temporaryProject({ git: false, files: { 'a.ts': 'let a' } }))),
  )
  for (const { office } of opened) {
    await vi.waitFor(() => expect(office.me).toBe('Ada'))
    // A git call made on the way to the map would add its own line, so the log is read only after
    // both maps exist.
    await vi.waitFor(() => expect(existsSync(join(office.dataDir, MAP_FILE))).toBe(true))
  }
  expect(await readFile(log, 'utf8')).toBe('-c core.fsmonitor=false config user.name\n')
})
