/*
 * Runs real commands in a fresh folder for each test, and checks both the result and what becomes
 * of the processes. A background program leaves its id in the file `pid`, which `backgroundId`
 * waits for and `expectEnded` then watches until that process is gone.
 */
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { setEnvironment } from '../../../test/kit/cleanup'
import { isRunning } from '../../../test/kit/isRunning'
import { temporaryFolder } from '../../../test/kit/project'
import { runShell } from './runShell'

let folder: string
beforeEach(async () => {
  setEnvironment({ SHELL: '/bin/sh' })
  folder = await temporaryFolder()
})

/** Leaves a program in the background, and writes down its id. */
const BACKGROUND = 'sleep 60 & echo $! > pid'

/**
 * The shell creates the file before `echo` fills it, so an empty text counts as not yet there,
 * like a missing file.
 */
const backgroundId = (): Promise<string> =>
  vi.waitUntil(async () => (await readFile(join(folder, 'pid'), 'utf8').catch(() => '')).trim())

const expectEnded = (pid: string): Promise<void> => expect.poll(() => isRunning(pid)).toBe(false)

// Colour codes go before the cut: 11,997 characters of `yes` and the 3 of `end` make the 12,000
// that are kept. The null byte makes the start itself throw, which becomes output.
test.each([
  ['cat; echo "$CI $FORCE_COLOR"', true, /^1 0\n$/],
  ['printf "\\033[31mred\\033[0m" >&2; exit 3', false, /^red$/],
  ['no-such-program', false, /not found/],
  ['yes | head -c 300000; printf "\\033[1mend"', true, /^[y\n]{11997}end$/],
  ['echo \0', false, /null bytes/],
])('%j', async (command, ok, output) => {
  expect(await runShell(folder, command)).toEqual({ ok, output: expect.stringMatching(output) })
})

test('a folder that is gone is a failure, not an error', async () => {
  expect(await runShell(join(folder, 'gone'), 'true')).toEqual({
    ok: false,
    output: expect.stringContaining('ENOENT'),
  })
})

// The trap turns the stop into exit code 0, so only the stop note makes this a failure. 1500 ms
// round to 0 minutes.
test('the time-out ends the whole group, and is no success however the command takes it', async () => {
  const result = await runShell(folder, `trap 'echo bye; exit 0' TERM; ${BACKGROUND}; wait`, 1500)
  expect(result).toEqual({ ok: false, output: 'bye\n\n[Stopped after 0 minutes.]' })
  await expectEnded(await backgroundId())
})

// An ignored TERM is inherited by `sleep`, so that signal alone can't end the second group. In the
// third, the shell is gone before `pid` is written, and the abort falls in the two seconds in
// which the open output is still waited for.
test.each([
  ['runs', `${BACKGROUND}; wait`],
  ['refuses to end', `trap '' TERM; ${BACKGROUND}; wait`],
  ['has just exited', '(sleep 0.2; sh -c "echo \\$\\$ > pid; exec sleep 60") &'],
])('the signal ends the whole group of a command that %s', async (_, command) => {
  const stop = new AbortController()
  const result = runShell(folder, command, undefined, stop.signal)
  const pid = await backgroundId()
  stop.abort()
  expect((await result).ok).toBe(false)
  await expectEnded(pid)
})

test('nothing starts after the signal', async () => {
  expect((await runShell(folder, 'touch ran', undefined, AbortSignal.abort())).ok).toBe(false)
  expect(await readdir(folder)).toEqual([])
})

test('what a command leaves running doesn’t hold it up, and ends with the app like those under way', async () => {
  // The quit is for good, so this test has modules of its own.
  vi.resetModules()
  // Both imports follow the reset, so this `runShell` and `endCommands` share one new instance of
  // `commandGroups`.
  const { runShell } = await import('./runShell')
  const { endCommands } = await import('./commandGroups')
  const underWay = runShell(folder, 'sleep 60')
  expect(await runShell(folder, `${BACKGROUND}; echo done`)).toEqual({ ok: true, output: 'done\n' })
  const pid = await backgroundId()
  expect(isRunning(pid)).toBe(true)

  await endCommands()
  await expectEnded(pid)
  expect((await underWay).ok).toBe(false)
  expect(await runShell(folder, 'true')).toEqual({ ok: false, output: 'The app is quitting.' })
})
