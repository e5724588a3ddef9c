/*
 * Runs the hook's real command line with each step on its standard input, and compares the exit
 * code and error text with what the judge answered. The runs go one after another, because what
 * the judge heard is compared in order at the end.
 */
import { exec } from 'node:child_process'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../../test/kit/project'
import { setUserDataFolder } from '../../../shell/folders'
import { openStepHook } from './codexHook'

test.each([
  ['Bash', true],
  ['Node', false],
])('the hook in %s lets a step run only when the app says so', async (_, hasBash) => {
  setUserDataFolder(await temporaryFolder())
  const heard: unknown[] = []
  const hook = await openStepHook(async step => {
    heard.push(step)
    if (step === 'broken') throw new Error('Broken.')
    return step === 'bad' ? 'Not “that”: 100%s.' : undefined
  }, hasBash)
  const run = (step: unknown, env = hook.env) =>
    new Promise(resolve => {
      const child = exec(hook.command, { env: { ...process.env, ...env } }, (_error, _out, why) =>
        resolve([child.exitCode, why]),
      )
      child.stdin?.on('error', () => undefined).end(JSON.stringify(step))
    })
  const unchecked = [2, "This step couldn't be checked, so it didn't run."]

  // At 14 characters 30,000 times, this is far more than one read of a socket brings, and a shell
  // or printf could mangle its signs.
  const long = { command: `$(false) \\n ü\n`.repeat(30_000) }
  expect(await run(long)).toEqual([0, ''])
  expect(await run('bad')).toEqual([2, 'Not “that”: 100%s.'])
  expect(await run('broken')).toEqual(unchecked)
  // The secret is hexadecimal, so an x at its end makes it wrong at the right length.
  expect(await run('forged', { HALVO_STEP_HOOK: hook.env.HALVO_STEP_HOOK?.replace(/.$/, 'x') })).toEqual(
    unchecked,
  )
  hook.close()
  expect(await run('late')).toEqual(unchecked)
  expect(heard).toEqual([long, 'bad', 'broken'])
})
