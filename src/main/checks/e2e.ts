/** The step that builds the project and runs end-to-end specs. */
import { resolve } from 'node:path'
import { unique } from '../../shared/basics/lists'
import { plural } from '../../shared/basics/words'
import { runPackageProgram, withPackagePrograms } from '../runtimes/packagePrograms'
import { runShell } from '../runtimes/runShell'
import { asArgument, relativePath } from './filePaths'
import { failuresOf, PLAYWRIGHT_REPORT, type SpecFailure } from './playwrightReport'
import type { E2eSetup } from './project'
import { newReportFile, parseReport, takeReport } from './reportFile'
import { firstLines, passed, tail, unreported, type StepResult } from './stepResult'

export const e2e = async (
  folder: string,
  { specFolder, build }: E2eSetup,
  specs: readonly string[],
  signal?: AbortSignal,
): Promise<StepResult> => {
  if (build) {
    const { ok, output } = await runShell(folder, withPackagePrograms(folder, build), undefined, signal)
    const line = `E2E not run: the build before it failed (${build}).`
    if (!ok) return { step: 'e2e', ok, line, detail: tail(output, 30), failed: specs }
  }

  const shown = ['npx playwright test', ...specs].join(' ')
  const { run, report } = await runPlaywright(folder, specs.map(asFilter), signal)
  if (!report) return unreported('e2e', shown, run, specs)

  const root = resolve(folder, report.config?.rootDir ?? specFolder ?? '')
  const failures = failuresOf(report).map(failure => ({
    ...failure,
    file: relativePath(folder, resolve(root, failure.file)),
    saved: failure.saved.map(path => relativePath(folder, path)),
  }))
  // A test that passed at another try has passed.
  const expected = report.stats.expected + report.stats.flaky
  if (!failures.length && !report.errors.length) {
    const line = `E2E passed (${plural(expected, 'test')} in ${plural(specs.length, 'spec')}: ${shown}).`
    // A run can fail with no test failing, as when it is cut short.
    return run.ok ? passed('e2e', line) : unreported('e2e', shown, run, specs)
  }
  return {
    step: 'e2e',
    ok: false,
    line: `E2E failed: ${failures.length} of ${failures.length + expected} (${shown}).`,
    detail: [
      ...report.errors.flatMap(({ message }) => ['  (run)', ...firstLines(message, 12)]),
      ...failures.flatMap(describeFailure),
    ].join('\n'),
    failed: failures.length ? [...new Set(failures.map(({ file }) => file))] : specs,
  }
}

/** Asks Playwright which specs there are. When it can't say, that is a step that failed. */
export const listSpecs = async (
  folder: string,
  signal?: AbortSignal,
): Promise<{ readonly listed: readonly string[] } | StepResult> => {
  const { run, report } = await runPlaywright(folder, ['--list', '--pass-with-no-tests'], signal)
  if (run.ok && report) {
    const root = resolve(folder, report.config?.rootDir ?? '')
    const files = report.suites.flatMap(({ file }) => (file ? relativePath(folder, resolve(root, file)) : []))
    return { listed: unique(files).toSorted() }
  }
  const errors = report?.errors.flatMap(({ message }) => firstLines(message, 12)).join('\n')
  const line = `E2E not run: its specs couldn't be listed (${LIST_SPECS}).`
  return { step: 'e2e', ok: false, line, detail: errors || tail(run.output, 30), failed: [LIST_SPECS] }
}

export const LIST_SPECS = 'npx playwright test --list'

export const PLAYWRIGHT = { name: 'playwright', packages: ['@playwright/test', 'playwright'] }

const runPlaywright = async (folder: string, args: readonly string[], signal: AbortSignal | undefined) => {
  const file = newReportFile('playwright')
  // Older versions know only the second name.
  const variables = { PLAYWRIGHT_JSON_OUTPUT_FILE: file, PLAYWRIGHT_JSON_OUTPUT_NAME: file }
  // It starts a project's web server in a group of its own, and ends that only when it is interrupted.
  const options = { signal, variables, interruptFirst: true }
  const run = await runPackageProgram(folder, PLAYWRIGHT, ['test', '--reporter=json', ...args], options)
  return {
    run,
    report: (await takeReport(file, PLAYWRIGHT_REPORT)) ?? parseReport(run.output, PLAYWRIGHT_REPORT),
  }
}

/** Playwright searches whole paths for an argument as a regular expression; the dot of "./" has to match anything. */
const asFilter = (spec: string): string => asArgument(spec).replaceAll(/[$()*+?[\\\]^{|}]/g, '\\$&')

const describeFailure = ({ file, title, errors, saved }: SpecFailure): readonly string[] => [
  `  ${file} > ${title}`,
  ...errors.flatMap(error => firstLines(error, 14)),
  ...(saved.length ? [`    Saved: ${saved.join(', ')}`] : []),
]
