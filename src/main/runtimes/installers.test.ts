/*
 * Runs the real installer code in a temporary home, with real shells but no network. PATH holds a
 * single folder of linked tools, in which a test may put a script named `curl`. Whatever that
 * script prints is what the install command pipes into bash, so each test decides what the
 * "download" does and how it ends.
 */
import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { setEnvironment } from '../../../test/kit/cleanup'
import { temporaryFolder } from '../../../test/kit/project'
import { findTool } from './installFolders'
import { installClaude, runInstaller } from './installers'

// Whoever runs the tests may have a Claude Code of their own there.
vi.mock('./installFolders', async original => ({ ...(await original<object>()), packageDirs: () => [] }))

/** The only programs that installers find here, and a download that is only a script of the test. */
let bin: string
let home: string

const program = (file: string, script: string): void =>
  writeFileSync(file, `#!/bin/sh\n${script}\n`, { mode: 0o755 })

beforeEach(async () => {
  home = await temporaryFolder()
  bin = join(home, 'tools')
  mkdirSync(bin)
  // The tools are looked up on the real PATH, so this has to come before `setEnvironment` replaces
  // it. `curl` is left out on purpose: a test without `download` has none.
  for (const name of ['bash', 'cat', 'chmod', 'mkdir', 'sleep', 'touch'])
    symlinkSync(findTool(name) ?? '', join(bin, name))
  setEnvironment({ HOME: home, PATH: bin })
})

/**
 * The program it writes only prints a version, which is what `installClaude` needs to count it as
 * working.
 */
const INSTALLER = `mkdir -p ~/.local/bin
echo 'echo "2.1.300 (Claude Code)"' > ~/.local/bin/claude
chmod +x ~/.local/bin/claude`

/** Has the download bring a script, and end as it does when it is cut off. */
const download = (script: string, exitCode = 0): void =>
  program(join(bin, 'curl'), `cat <<'END'\n${script}\nEND\nexit ${exitCode}`)

test('installs Claude Code where the app finds it, and leaves one that works alone', async () => {
  download(INSTALLER)
  const claude = await installClaude(process.env, vi.fn())
  expect(claude).toBe(join(home, '.local/bin/claude'))
  expect(process.env.PATH).toBe(`${bin}:${join(home, '.local/bin')}`)
  // Would leave a file behind if the installer ran a second time.
  download('touch ~/again')
  expect(await installClaude(process.env, vi.fn())).toBe(claude)
  expect(existsSync(join(home, 'again'))).toBe(false)
})

const UNFINISHED = "The Claude Code installer didn't finish. Check your internet connection and try again."

// The second entry is a function because `bin` is set only in `beforeEach`, after this table is
// built. In "half a download" the script itself ends well; only curl's 18, kept by `pipefail`,
// makes the install fail.
test.each<[string, () => void, string]>([
  [
    'no program to download with',
    () => undefined,
    "The Claude Code installer needs the program curl, which isn't installed.",
  ],
  ['no network', () => download('', 6), UNFINISHED],
  ['half a download', () => download('mkdir -p ~/.local', 18), UNFINISHED],
  ['an installer that fails', () => download('exit 3'), UNFINISHED],
  [
    'a program that doesn’t start',
    () => download(INSTALLER.replace('2.1.300', '')),
    "Claude Code was installed but doesn't start.",
  ],
])('%s is no install', async (_, prepare, message) => {
  prepare()
  await expect(installClaude(process.env, vi.fn())).rejects.toThrow(message)
})

test('an installer that takes too long is ended with all it started, and counts the seconds until then', async () => {
  const onTick = vi.fn()
  // The loop in the background outlives the shell unless the whole process group is ended.
  const command = '(until [ -e ~/ended ]; do sleep 0.05; done; touch ~/late) & sleep 60'
  const install = runInstaller({ command, env: process.env, label: 'Codex', onTick, limitMs: 1200 })
  await expect(install).rejects.toThrow('The Codex installer took too long and was stopped.')
  // The first tick comes after about 1000 ms, before the limit of 1200.
  expect(onTick.mock.calls[0]?.[0]).toBeGreaterThanOrEqual(1)
  // Releases the loop if it still runs. It looks every 50 ms, so 300 ms are enough for it to write
  // `late`.
  writeFileSync(join(home, 'ended'), '')
  await new Promise(resolve => setTimeout(resolve, 300))
  expect(existsSync(join(home, 'late'))).toBe(false)
})
