/*
 * Runs `sshHosts` against a temporary home folder, first without a configuration and then with one
 * full of edge cases.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { setEnvironment } from '../../../../test/kit/cleanup'
import { temporaryFolder } from '../../../../test/kit/project'
import { sshHosts } from './sshHosts'

test('the hosts of the ssh configuration, without patterns', async () => {
  const home = await temporaryFolder()
  setEnvironment({ HOME: home })
  expect(sshHosts()).toEqual([])

  mkdirSync(join(home, '.ssh'))
  // An empty `Host ` must not swallow the line after it, and the second `dev` must not show twice.
  const lines = [
    'Host web-* build',
    '  HostName 10.0.0.1',
    '\thost  dev dev !old db? ',
    'Host ',
    'User me',
    '#Host no',
  ]
  writeFileSync(join(home, '.ssh', 'config'), lines.join('\r\n'))
  expect(sshHosts()).toEqual(['build', 'dev'])
})
