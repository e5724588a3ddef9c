/*
 * Runs small shell scripts as real processes to pin down when `runProgram` resolves and which text
 * its error carries.
 */
import { expect, test } from 'vitest'
import { runProgram } from './runProgram'

const run = (script: string, limitMs = 60_000): Promise<string> =>
  runProgram({ file: '/bin/sh', args: ['-c', script] }, { env: process.env, limitMs })

// Without input, stdin is closed at once, so `cat` ends. `sleep` still holds the output open,
// which is let go one second after the shell's exit.
test('gives what was printed, also when something stays running', async () => {
  expect(await run('cat; sleep 3 & echo done')).toBe('done\n')
})

// Complaints win over output, and output over the ending. `yes` passes the limit of 1 MiB, yet its
// message is what it printed.
test.each([
  ['echo out; echo why >&2; exit 1', 'why'],
  ['echo out; exit 1', 'out'],
  ['exit 3', 'It ended with code 3.'],
  ['yes', 'y\ny'],
])('%s fails with %j', async (script, message) => {
  await expect(run(script)).rejects.toThrow(message)
})

test('a program that takes too long is stopped', async () => {
  await expect(run('sleep 30 & sleep 30', 300)).rejects.toThrow('It took too long.')
})

// The thread is blocked for 1500 ms against a limit of 1000, so the timer is overdue when the loop
// goes on.
test('a program isn’t stopped for the time that the computer slept', async () => {
  const done = run('echo done', 1000)
  // As in a sleep, nothing is heard of meanwhile, and the clock goes on.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1500)
  expect(await done).toBe('done\n')
})

test('a program or a folder that isn’t there', async () => {
  const start = { file: '/no/such/program', args: [] }
  const at = (folder: string) => runProgram(start, { env: {}, limitMs: 1000, folder })
  await expect(at('/')).rejects.toThrow(/^program isn't installed\.$/)
  await expect(at('/no/such/folder')).rejects.toThrow("The folder /no/such/folder isn't there.")
  await expect(at('/')).rejects.toMatchObject({ code: 'ENOENT' })
})
