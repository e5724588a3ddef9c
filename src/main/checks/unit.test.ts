/*
 * Runs the quick checks on temporary projects with the real Vitest, and compares the outcome and
 * the text they return. Where a second run asks for `failed`, it builds on what the run before it
 * left to be repeated, so the order of the runs matters.
 */
import { mkdir, readdir, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { temporaryProject, type TemporaryProject } from '../../../test/kit/project'
import { runQuickChecks } from './quickChecks'

/** A project with the real Vitest. */
const projectWith = async (files: Readonly<Record<string, string>>): Promise<TemporaryProject> => {
  const project = await temporaryProject({
    files: {
      'package.json': '{ "type": "module", "devDependencies": { "vitest": "*" } }',
      'vitest.config.js': 'export default { test: { globals: true } }',
      ...files,
    },
  })
  // Links the Vitest that is installed for this program, so that the project needs no install of
  // its own.
  const vitest = fileURLToPath(new URL('../../../node_modules/vitest', import.meta.url))
  await mkdir(join(project.folder, 'node_modules'))
  await symlink(vitest, join(project.folder, 'node_modules/vitest'))
  return project
}

test('runs the tests that relate to a change, and then those that failed', async () => {
  const { folder, write } = await projectWith({
    'sum.js': 'export const sum = 2',
    'sum.test.js': `import { sum } from './sum.js'\ndescribe('sum', () => it('adds', () => expect(sum).toBe(2)))`,
    'other.test.js': `it('is not related', () => expect(1).toBe(2))`,
  })
  // Unquoted in a shell, this name would create the file "planted"; with its leading dash it could
  // also pass for an option.
  const odd = '-$(touch planted).test.js'
  await write({ 'sum.js': 'export const sum = 3', [odd]: `throw new Error('Broken.')` })
  const { ok, text } = await runQuickChecks(folder, {})
  expect(ok).toBe(false)
  // The odd file throws before it defines a test, so it adds to the files but not to the tests.
  // The unrelated test would fail too, but it isn't counted, as it never ran.
  expect(text).toContain(`Unit tests failed: 1 of 2 files, 1 test (npx vitest related --run sum.js ${odd}).`)
  expect(text).toContain('\n  sum.test.js > sum adds\n    AssertionError: expected 3 to be 2')
  expect(text).toContain(`\n  ${odd}\n    Broken.\n`)
  expect(text).not.toContain('node_modules')

  await write({ 'sum.js': 'export const sum = 2', [odd]: `it('works', () => {})` })
  // Both files to repeat are tests, hence `run` instead of `related`.
  expect(await runQuickChecks(folder, { failed: true })).toEqual({
    ok: true,
    text: expect.stringMatching(/^Unit tests passed \(2 files, 2 tests: npx vitest run .*\)\.$/),
  })
  expect(await readdir(folder)).not.toContain('planted')
})

test('an error outside of the tests fails the step, and can be run again', async () => {
  // The promise rejects while the test waits 20 ms, so the test passes and yet the run fails.
  const { folder } = await projectWith({
    'late.js': `export const late = () => void Promise.reject(new Error('Too late.'))`,
    'late.test.js': `import { late } from './late.js'\nit('passes', () => new Promise(done => setTimeout(done, 20, late())))`,
  })
  // No test file failed, so the given files are kept to run again, and both rounds show the same
  // command.
  for (const options of [{ files: ['late.js'] }, { failed: true }]) {
    expect(await runQuickChecks(folder, options)).toEqual({
      ok: false,
      text: expect.stringMatching(/^Unit tests failed \(npx vitest related --run late.js\)\..*Too late/s),
    })
  }
})

test('a test that Vitest doesn’t count as its own is no failure', async () => {
  // The empty `include` leaves Vitest without any test file, which must count as a pass with zero
  // tests.
  const { folder } = await projectWith({
    'vitest.config.js': 'export default { test: { include: [] } }',
    'a.test.js': '',
  })
  expect(await runQuickChecks(folder, { files: ['a.test.js'] })).toEqual({
    ok: true,
    text: 'Unit tests passed (0 files, 0 tests: npx vitest run a.test.js).',
  })
})
