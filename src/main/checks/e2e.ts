/** The step that builds the project and runs end-to-end specs. */
import { resolve } from 'node:path'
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
  const { run, report } = await runPlaywright(folder, specs, signal)
  if (!report) return unreported('e2e', shown, run, specs)

  const root = resolve(folder, report.config?.rootDir ?? specFolder)
  const failures = failuresOf(report).map(failure => ({
    ...failure,
    file: relativePath(folder, resolve(root, failure.file)),
    saved: failure.saved.map(path => relativePath(folder, path)),
  }))
  const { expected } = report.stats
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

const PLAYWRIGHT = { name: 'playwright', packages: ['@playwright/test', 'playwright'] }

const runPlaywright = async (folder: string, specs: readonly string[], signal: AbortSignal | undefined) => {
  const file = newReportFile('playwright')
  // Older versions know only the second name.
  const variables = { PLAYWRIGHT_JSON_OUTPUT_FILE: file, PLAYWRIGHT_JSON_OUTPUT_NAME: file }
  const args = ['test', '--reporter=json', ...specs.map(asFilter)]
  const run = await runPackageProgram(folder, PLAYWRIGHT, args, { signal, variables })
  return {
    run,
    report: (await takeReport(file, PLAYWRIGHT_REPORT)) ?? parseReport(run.output, PLAYWRIGHT_REPORT),
  }
}

/** Playwright searches whole paths for an argument as a regular expression; the dot of "./" has to match anything. */
const asFilter = (spec: string): string => asArgument(spec).replaceAll(/[$()*+?[\\\]^{|}]/g, '\\$&')

const describeFailure = ({ file, title, error, saved }: SpecFailure): readonly string[] => [
  `  ${file} > ${title}`,
  ...firstLines(error, 14),
  ...(saved.length ? [`    Saved: ${saved.join(', ')}`] : []),
]
