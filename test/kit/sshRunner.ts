/**
 * Another computer to run agents on: a real sshd on this one, with a home of its own and the SDK's Claude Code.
 *
 *     const { runner } = await sshRunner()        // its folder has a quote in its name
 *
 * An `ssh` on this process's PATH knows it by its name. Each connection starts its own sshd, so no port is open.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { claudeBinaryPath } from '../../src/main/runtimes/claudeCode'
import { findInDirs } from '../../src/main/runtimes/findProgram'
import { pathFolders } from '../../src/main/runtimes/installFolders'
import type { Runner } from '../../src/shared/app/projects'
import { setEnvironment } from './cleanup'
import { temporaryFolder } from './project'

export const SSHD = '/usr/sbin/sshd'

export async function sshRunner({ logLevel = 'ERROR' } = {}): Promise<{
  readonly runner: Runner
  readonly claude: string
}> {
  const root = await temporaryFolder()
  const at = (...names: readonly string[]): string => join(root, ...names)
  const write = (name: string, ...lines: readonly string[]): void =>
    writeFileSync(at(name), [...lines, ''].join('\n'), { mode: 0o700 })
  const folder = at('home', "Ada's shop")
  for (const made of [folder, at('home', 'bin'), at('bin')]) mkdirSync(made, { recursive: true })
  if (process.getuid?.() === 0) mkdirSync('/run/sshd', { recursive: true })
  for (const key of ['host', 'person'])
    execFileSync('ssh-keygen', ['-qt', 'ed25519', '-N', '', '-f', at(key)])
  const claude = at('home', 'bin', 'claude')
  symlinkSync(claudeBinaryPath() ?? '', claude)
  write('home/.bash_profile', 'PATH=$HOME/bin:/usr/bin:/bin')
  write(
    'sshd_config',
    `HostKey ${at('host')}`,
    `AuthorizedKeysFile ${at('person.pub')}`,
    'StrictModes no',
    'UsePAM no',
    `SetEnv HOME=${at('home')}`,
  )
  write(
    'ssh_config',
    'Host build',
    `ProxyCommand ${SSHD} -i -f ${at('sshd_config')}`,
    `IdentityFile ${at('person')}`,
    'StrictHostKeyChecking no',
    'UserKnownHostsFile /dev/null',
    `LogLevel ${logLevel}`,
  )
  write(
    'bin/ssh',
    '#!/bin/sh',
    `exec ${findInDirs('ssh', pathFolders(process.env))} -F '${at('ssh_config')}' "$@"`,
  )
  setEnvironment({ PATH: [at('bin'), process.env.PATH].join(delimiter) })
  return { runner: { host: 'build', folder }, claude }
}
