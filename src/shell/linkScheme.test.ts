/*
 * Registers the link scheme against a fake xdg-mime and reads back the entry written under the
 * home folder, then checks how paths are escaped in its Exec line.
 */
import { chmod, readFile, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { setEnvironment } from '../../test/kit/cleanup'
import { temporaryFolder } from '../../test/kit/project'
import { desktopEntry, registerLinkScheme } from './linkScheme'

it.runIf(process.platform === 'linux')('registers once, and again only after a change', async () => {
  const programs = await temporaryFolder()
  const calls = join(programs, 'calls')
  // Appends its arguments to a file, so each call leaves one line to count.
  await writeFile(join(programs, 'xdg-mime'), `#!/bin/sh\necho "$@" >> '${calls}'\n`)
  await chmod(join(programs, 'xdg-mime'), 0o755)
  setEnvironment({ PATH: `${programs}:${process.env.PATH}` })
  const entry = join(homedir(), '.local/share/applications/halvo.desktop')

  await registerLinkScheme()
  const written = await readFile(entry, 'utf8')
  expect(written).toContain('/scripts/start.js %u')
  await registerLinkScheme()
  expect(await readFile(calls, 'utf8')).toBe('default halvo.desktop x-scheme-handler/halvo\n')

  const another = written.replace('start.js', 'moved.js')
  await writeFile(entry, another)
  // With this set, registration returns before it compares entries, so the altered one stays until
  // it is unset.
  setEnvironment({ WINDOW_DEV_URL: 'http://127.0.0.1:9' })
  await registerLinkScheme()
  expect(await readFile(entry, 'utf8')).toBe(another)
  setEnvironment({ WINDOW_DEV_URL: undefined })
  await registerLinkScheme()
  expect(await readFile(entry, 'utf8')).toBe(written)
})

it('writes any path so that desktops read it back', () => {
  const exec = (path: string) => /^Exec=(.*) %u$/m.exec(desktopEntry([path], ''))?.[1]
  expect(exec('/opt/halvo/start.js')).toBe('/opt/halvo/start.js')
  expect(exec('/my apps/100%')).toBe('"/my apps/100%%"')
  // Escaped twice: quoting makes one backslash two, and the entry's own escaping doubles those to
  // four.
  expect(exec(String.raw`/a"b$c\d`)).toBe(String.raw`"/a\\"b\\$c\\\\d"`)
})
