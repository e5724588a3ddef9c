/** The step that runs unit tests. */
import { z } from 'zod'
import { plural } from '../../shared/basics/words'
import { runPackageProgram } from '../runtimes/packagePrograms'
import { runShell } from '../runtimes/runShell'
import { asArgument, isSourceFile, relativePath } from './filePaths'
import { newReportFile, takeReport } from './reportFile'
import { firstLines, passed, unreported, type StepResult } from './stepResult'

export const TEST_SCRIPT = 'npm test'

/** Runs all tests by the project's own script, which can't be told of files. */
export const testScript = async (folder: string, signal?: AbortSignal): Promise<StepResult> =>
  unreported('unit', TEST_SCRIPT, await runShell(folder, TEST_SCRIPT, undefined, signal), [TEST_SCRIPT])

export const VITEST = { name: 'vitest', packages: ['vitest'] }

/** Has Vitest run the tests among some files, and those that import the sources among them. */
export const unit = async (
  folder: string,
  files: readonly string[],
  signal?: AbortSignal,
): Promise<StepResult> => {
  const mode = files.some(isSourceFile) ? ['related', '--run'] : ['run']
  const shown = ['npx vitest', ...mode, ...files].join(' ')
  const reportFile = newReportFile('vitest')
  // Only the second reporter tells of errors outside of any test.
  const reporters = ['--reporter=json', '--reporter=dot', `--outputFile=${reportFile}`]
  // A changed test may be one of another runner.
  const args = [...mode, ...reporters, '--passWithNoTests', ...files.map(asArgument)]
  const run = await runPackageProgram(folder, VITEST, args, { signal })
  const report = await takeReport(reportFile, REPORT)
  if (!report) return unreported('unit', shown, run, files)

  const count = `${plural(report.testResults.length, 'file')}, ${plural(report.numTotalTests, 'test')}`
  const failed = report.testResults
    .filter(({ status }) => status !== 'passed')
    .map(file => ({ ...file, name: relativePath(folder, file.name) }))
  if (!failed.length) {
    // A run can fail with no test failing, as by a rejection that nobody handled.
    return run.ok
      ? passed('unit', `Unit tests passed (${count}: ${shown}).`)
      : unreported('unit', shown, run, files)
  }
  return {
    step: 'unit',
    ok: false,
    line: `Unit tests failed: ${report.numFailedTests} of ${count} (${shown}).`,
    detail: failed.flatMap(failuresIn).join('\n'),
    failed: failed.map(({ name }) => name),
  }
}

const FILE_REPORT = z.object({
  name: z.string(),
  status: z.string(),
  message: z.string().nullish(),
  assertionResults: z.array(
    z.object({ fullName: z.string(), status: z.string(), failureMessages: z.array(z.string()).nullish() }),
  ),
})

const REPORT = z.object({
  numTotalTests: z.number(),
  numFailedTests: z.number(),
  testResults: z.array(FILE_REPORT),
})

const MOST_TESTS_PER_FILE = 5
const ERROR_LINES = 12

const failuresIn = ({ name, message, assertionResults }: z.infer<typeof FILE_REPORT>): readonly string[] => {
  const tests = assertionResults.filter(({ status }) => status === 'failed')
  if (!tests.length) return [`  ${name}`, ...firstLines(message || 'failed to run', ERROR_LINES)]
  return tests
    .slice(0, MOST_TESTS_PER_FILE)
    .flatMap(({ fullName, failureMessages }) => [
      `  ${name} > ${fullName}`,
      ...firstLines(failureMessages?.join('\n') ?? '', ERROR_LINES),
    ])
}
