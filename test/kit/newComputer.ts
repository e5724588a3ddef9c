/**
 * A computer with an empty home, no Claude Code and no key. The vendor's installer can be downloaded once it is online,
 * and brings a stand-in that has the scripted model answer after a sign-in.
 *
 *     const computer = await newComputer(await scriptedModel())
 *     const app = await startApp({ env: computer.env })
 *     computer.network('online')
 *     expect(computer.opened).toEqual([OPENED_LINK])     // what the person's browser was given
 */
import { existsSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { replaceFile } from '../../src/main/files/replaceFile'
import { claudeBinaryPath } from '../../src/main/runtimes/claudeCode'
import { findInDirs } from '../../src/main/runtimes/findProgram'
import { type Environment, packageDirs, pathFolders } from '../../src/main/runtimes/installFolders'
import type { ScriptedModel } from './model'
import { temporaryFolder } from './project'
import { type StandInClaude, uninstalledClaude } from './standInClaude'

export type NewComputer = {
  readonly env: Environment
  /** What the installer brings. */
  readonly claude: StandInClaude
  /** Offline at first. On a slow one, a download lasts until the network is another. */
  readonly network: (state: 'offline' | 'slow' | 'online') => void
  readonly opened: readonly string[]
}

/** The app looks into the package managers' folders whatever its PATH is, so a Claude Code there can't be hidden. */
export const hasOwnClaude = findInDirs('claude', packageDirs()) !== undefined

/** The folders of this process's PATH in which no Claude Code lies. */
export const withoutClaude = (): readonly string[] =>
  pathFolders(process.env).filter(folder => !findInDirs('claude', [folder]))

/** With `git: false` there is none either. */
export async function newComputer(model: ScriptedModel, { git = true } = {}): Promise<NewComputer> {
  const [home, bin] = [await temporaryFolder(), await temporaryFolder()]
  const [network, opened] = [join(bin, 'network'), join(bin, 'opened')]
  const claude = await uninstalledClaude({
    turnsBy: { program: claudeBinaryPath() ?? '', key: model.env.ANTHROPIC_API_KEY ?? '' },
  })
  const program = (name: string, ...lines: readonly string[]): void =>
    writeFileSync(join(bin, name), ['#!/bin/sh', ...lines, ''].join('\n'), { mode: 0o755 })
  writeFileSync(network, 'offline')
  program(
    'curl',
    `while grep -qs slow '${network}'; do sleep 0.05; done`,
    `grep -q online '${network}' || exit 6`,
    `echo "mkdir -p ~/.local/bin && cp '${claude.program}' ~/.local/bin"`,
  )
  for (const opener of ['open', 'xdg-open']) program(opener, `echo "$1" >> '${opened}'`)

  const programs = git ? withoutClaude() : [await withoutGit(withoutClaude())]
  return {
    claude,
    env: { HOME: home, PATH: [bin, ...programs].join(delimiter), ANTHROPIC_API_KEY: undefined },
    network: state => replaceFile(network, state),
    get opened() {
      return existsSync(opened) ? readFileSync(opened, 'utf8').trim().split('\n') : []
    },
  }
}

/** One folder with links to all programs of these, but to none of git's. */
async function withoutGit(folders: readonly string[]): Promise<string> {
  const links = await temporaryFolder()
  for (const folder of folders.filter(existsSync)) {
    for (const name of readdirSync(folder)) {
      const link = join(links, name)
      if (!name.startsWith('git') && !existsSync(link)) symlinkSync(join(folder, name), link)
    }
  }
  return links
}
