/*
 * Checks the command lines built for each system as plain values, so one machine covers all three,
 * and then runs those that a Unix system can run. Small scripts in a temporary folder stand in for
 * terminals and `taskkill`, and record how they were called. The tests for ending programs use
 * real processes, whose ids the started shells print.
 */
import { execFileSync, spawn, spawnSync } from 'node:child_process'
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import {
  commandShell,
  endGroup,
  endProcess,
  inOwnGroup,
  loginShell,
  openInTerminal,
  programCommand,
  quoteArg,
  terminalLaunch,
  unzipCommand,
  zipCommand,
} from './platform'

let folder: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'platform-'))
})

afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

/** A program that writes its name and arguments to a file, one a line. */
const addProgram = (name: string) => {
  // The list is written under another name and then moved, so a reader finds either no file or a
  // whole one. `mv` needs its full path because the `PATH` will hold nothing but this folder.
  writeFileSync(
    join(folder, name),
    `#!/bin/sh\nprintf '%s\\n' ${name} "$@" >'${folder}/part'\n/bin/mv '${folder}/part' '${folder}/ran'\n`,
  )
  chmodSync(join(folder, name), 0o755)
  vi.stubEnv('PATH', folder)
}

/**
 * Reading throws until the file is there, and `waitFor` tries again on each throw.
 */
const ran = () => vi.waitFor(() => readFileSync(join(folder, 'ran'), 'utf8').trim().split('\n'))

describe('shells', () => {
  // An empty shell counts as none, both on record and in `SHELL`, so the choice falls through to
  // the system's usual one.
  test.each([
    ['darwin', '/bin/fish', { SHELL: '/bin/sh' }, '/bin/fish'],
    ['linux', null, { SHELL: '/bin/sh' }, '/bin/sh'],
    ['darwin', '', {}, '/bin/zsh'],
    ['linux', null, { SHELL: '' }, '/bin/bash'],
    ['win32', null, { SHELL: '/bin/sh' }, 'powershell.exe'],
  ] as const)('the terminal on %s with %j and %j runs %s', (platform, recorded, env, shell) => {
    expect(loginShell(platform, env, recorded).file).toBe(shell)
  })

  test.each([
    ['darwin', {}, '/bin/zsh', ['-lc', 'npm test']],
    ['linux', {}, '/bin/sh', ['-lc', 'npm test']],
    ['linux', { SHELL: '/bin/fish' }, '/bin/fish', ['-lc', 'npm test']],
    ['win32', {}, 'cmd.exe', ['/d', '/s', '/c', 'npm test']],
    ['win32', { ComSpec: 'C:\\cmd.exe' }, 'C:\\cmd.exe', ['/d', '/s', '/c', 'npm test']],
  ] as const)('a command line on %s with %j runs in %s', (platform, env, file, args) => {
    expect(commandShell('npm test', platform, env)).toMatchObject({ file, args })
  })

  test('a quoted text reaches the program as it is', () => {
    const text = `it's "all" $HOME \`id\` \\ *\n;`
    const { file, args } = commandShell(`printf %s ${quoteArg(text)}`, 'linux', {})
    expect(execFileSync(file, args, { encoding: 'utf8' })).toBe(text)
  })
})

describe('Windows command lines', () => {
  const lastOf = (start: { readonly args: readonly string[] }) => start.args.at(-1)

  // The launcher shows both steps: `a "b"` is quoted to `"a ""b"""`, and since the joined line now
  // begins with a quote, it gets another pair around it. The `.exe` needs no interpreter, so its
  // argument stays as it was.
  test.each([
    ['a typed line', lastOf(commandShell('npm run "a b"', 'win32', {})), 'npm run "a b"'],
    [
      'a typed line that begins with a quote',
      lastOf(commandShell('"C:\\a b\\x" "y"', 'win32', {})),
      '""C:\\a b\\x" "y""',
    ],
    ['a launcher', lastOf(programCommand('C:\\py.CMD', ['a "b"'], 'win32', {})), '""C:\\py.CMD" "a ""b""""'],
    ['a program', lastOf(programCommand('C:\\py.exe', ['a "b"'], 'win32', {})), 'a "b"'],
    [
      'a terminal',
      lastOf(terminalLaunch('cd "%X%" && y', 'win32')[0] ?? { args: [] }),
      'cd ^"^%X^%^" ^&^& y',
    ],
  ])('%s', (_, line, expected) => {
    expect(line).toBe(expected)
  })
})

describe('terminal windows', () => {
  test('a command reaches the Mac terminal whole', () => {
    expect(terminalLaunch('cd "/a\\b"', 'darwin')[0]?.args[1]).toBe(
      String.raw`tell application "Terminal" to do script "cd \"/a\\b\""`,
    )
  })

  // The two terminals that are tried earlier aren't in the folder, so their starts fail with an
  // error event and `konsole` is next. `xterm` is there too, but must not be reached.
  test('the first terminal that exists is opened', async () => {
    addProgram('konsole')
    addProgram('xterm')
    await openInTerminal('claude', 'linux')
    expect(await ran()).toEqual(['konsole', '-e', 'sh', '-c', 'claude; exec "${SHELL:-/bin/sh}"'])
  })

  test('where there is none, the person gets the command', async () => {
    vi.stubEnv('PATH', folder)
    await expect(openInTerminal('claude auth login', 'linux')).rejects.toThrow(
      'No terminal program was found. Run this in one yourself:\nclaude auth login',
    )
  })
})

describe('ending programs', () => {
  /** Starts a shell script and waits for its first output. */
  const start = async (script: string, options: object = {}) => {
    // The first output tells that the script has come as far as its `echo`, so a signal sent
    // afterwards can't arrive before a trap is set.
    const child = spawn('/bin/sh', ['-c', script], { ...options, stdio: ['ignore', 'pipe', 'inherit'] })
    const [output] = await once(child.stdout, 'data')
    return { child, output: String(output).trim() }
  }

  /** Whether a process runs no more; one that its parent hasn't collected yet still has an id. */
  const isGone = (pid: string) => {
    const { stdout } = spawnSync('ps', ['-o', 'stat=', '-p', pid], { encoding: 'utf8' })
    return !stdout || stdout.startsWith('Z')
  }

  // Both codes are null while a child runs; one is set when it exits, the other when a signal ends
  // it.
  const exited = (child: ChildProcess) =>
    vi.waitFor(() => expect(child.exitCode ?? child.signalCode).not.toBeNull())

  test('a group ends with all it started, also what ignores the request', async () => {
    const ownGroup = inOwnGroup()
    const polite = await start('sleep 60 & echo $!; wait', ownGroup)
    // The inner loop ignores SIGTERM. `$$` would give the outer shell's id even in here, so a
    // further `sh` prints the id of its parent.
    const stubborn = await start(
      `(trap '' TERM; echo $(sh -c 'echo $PPID'); while :; do sleep 0.1; done) & wait`,
      ownGroup,
    )
    // With a grace of 200 ms, the stubborn group is looked at every 50 ms and gets SIGKILL at the
    // fifth look.
    await Promise.all([endGroup(polite.child, 'linux'), endGroup(stubborn.child, 'linux', 200)])
    expect(polite.child.signalCode).toBe('SIGTERM')
    // `endGroup` returns right after SIGKILL without another look, so the processes may take a
    // moment to go.
    await vi.waitFor(() => expect([polite.output, stubborn.output].filter(pid => !isGone(pid))).toEqual([]))
  })

  test('a child without a group ends alone, and one that has exited is let be', async () => {
    // Neither child leads a group, so signalling the group fails and falls back to the child
    // itself. `exec` makes that child the `sleep`, with no shell in between.
    const neighbour = await start('echo; exec sleep 60')
    const { child } = await start('echo; exec sleep 60')
    await endGroup(child)
    await exited(child)
    expect(neighbour.child.exitCode ?? neighbour.child.signalCode).toBeNull()
    neighbour.child.kill()

    // The leader exits at once and leaves its `sleep` behind in the group. `endGroup` must not
    // signal by the id of an exited leader, so the `sleep` survives and the test ends it.
    const leader = await start('sleep 60 >/dev/null & echo $!', inOwnGroup())
    await exited(leader.child)
    await endGroup(leader.child)
    expect(isGone(leader.output)).toBe(false)
    process.kill(Number(leader.output))
  })

  test('on Windows the whole tree is ended, or at least the child', async () => {
    const { child } = await start('echo; exec sleep 60')
    // Added only after the child has started, since from here on the `PATH` no longer leads to
    // `sleep`.
    addProgram('taskkill')
    endProcess(child, 'win32')
    expect(await ran()).toEqual(['taskkill', '/pid', String(child.pid), '/t', '/f'])
    expect(child.signalCode).toBeNull()
    rmSync(join(folder, 'taskkill'))
    endProcess(child, 'win32')
    await exited(child)
  })
})

test('a packed folder comes out again, without what was not asked for', () => {
  const run = ({ file, args }: { file: string; args: readonly string[] }) =>
    execFileSync(file, args, { cwd: folder })
  mkdirSync(join(folder, 'agents'))
  writeFileSync(join(folder, 'agents/ada.md'), 'Ada')
  writeFileSync(join(folder, 'team.json'), '{}')
  run(zipCommand('team.zip', ['team.json', 'agents'], 'linux'))
  // `team.json` is in the archive but doesn't match the pattern, so only `agents` may appear in
  // the new folder.
  run(unzipCommand('team.zip', 'agents/*.md', join(folder, 'out'), 'linux'))
  expect(readdirSync(join(folder, 'out'))).toEqual(['agents'])
  expect(existsSync(join(folder, 'out/agents/ada.md'))).toBe(true)
})
