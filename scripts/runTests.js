import { parseCLI, startVitest } from 'vitest/node'

/**
 * Runs the tests and counts them.
 *
 * @param {readonly string[]} args Vitest's own: paths and options.
 */
export const runTests = async args => {
  const { filter, options } = parseCLI(['vitest', 'run', ...args])
  const vitest = await startVitest('test', filter, options)
  await vitest.close()
  const files = vitest.state.getTestModules()
  /** @param {'passed' | 'failed'} state */
  const tests = state => files.flatMap(({ children }) => [...children.allTests(state)]).length
  // A file that can't be loaded, or a failing set-up, keeps the tests in it from running at all.
  const groups = files.flatMap(file => [file, ...file.children.allSuites()])
  const broken = groups.filter(group => group.errors().length > 0).length
  // The exit code also tells of errors outside of any test, and of no test being there.
  return { passed: tests('passed'), failed: tests('failed') + broken || Number(Boolean(process.exitCode)) }
}
