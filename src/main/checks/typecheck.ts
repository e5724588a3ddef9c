/** The step that checks the whole project's types. */
import { dirname, resolve, sep } from 'node:path'
import { isText } from '../../shared/basics/shapes'
import { plural } from '../../shared/basics/words'
import { withoutKeys } from '../runtimes/keys'
import { runPackageProgram } from '../runtimes/packagePrograms'
import { commandShell } from '../runtimes/platform'
import { type CommandResult, runCommand } from '../runtimes/runShell'
import { asArgument } from './filePaths'
import {
  needsOwnConfig,
  type PackageConfig,
  packageConfigs,
  TSC,
  TSCONFIG,
  withOwnConfig,
} from './packageConfigs'
import type { CheckedProject } from './project'
import { passed, tail, type StepResult } from './stepResult'

const MOST_ERRORS = 40

/**
 * Runs the project's own script, or tsc for one config after another, and makes one result of all
 * the runs. Error lines gather in `errors` through onLine while the runs go on, and a single
 * failed run fails the step.
 */
export const typecheck = async (project: CheckedProject, signal?: AbortSignal): Promise<StepResult> => {
  const { folder } = project
  const errors: string[] = []
  const onLine = (line: string): void => {
    if (/error TS\d+/.test(line)) errors.push(line)
  }
  const options = { signal, onLine }
  const commands: string[] = []
  const runs: PackageResult[] = []
  if (project.typecheck === 'script') {
    commands.push('npm run typecheck')
    runs.push(await runCommand(folder, commandShell(withoutKeys('npm run typecheck')), options))
  } else {
    const packages = await packageConfigs(folder, signal)
    for (const checked of packages) {
      const args = ['--noEmit', ...(checked.config === TSCONFIG ? [] : ['-p', asArgument(checked.config)])]
      // This is the plain command to show and to run again, even where checkPackage really runs
      // tsc with another config.
      commands.push(`npx tsc ${args.join(' ')}`)
      runs.push(
        needsOwnConfig(checked)
          ? await checkPackage(folder, checked, packages, options)
          : await runPackageProgram(folder, TSC, args, options),
      )
    }
  }
  const command = commands.join(', ')
  // Only the first failed run lends its output, and that is shown only if no run printed an error
  // line.
  const failure = runs.find(({ ok }) => !ok)
  if (!failure) {
    const stale = runs.some(({ readsBuild }) => readsBuild)
      ? " The packages weren't all checked against each other: some go by what others were last built to."
      : ''
    return passed('typecheck', `Typecheck passed (${command}).${stale}`)
  }

  const { ok, output } = failure
  return {
    step: 'typecheck',
    ok,
    line: `Typecheck failed (${command}): ${errors.length ? plural(errors.length, 'error') : 'see below'}.`,
    detail: errors.length ? listOf(errors) : tail(output, 30),
    failed: [command],
  }
}

type PackageResult = CommandResult & {
  /** It was checked against the last build of another package. */
  readonly readsBuild?: boolean
}

/**
 * Checks one package of several together with the sources of the others. Errors in theirs don't count: each is checked
 * by its own options.
 */
const checkPackage = async (
  folder: string,
  checked: PackageConfig,
  packages: readonly PackageConfig[],
  { signal, onLine }: { readonly signal: AbortSignal | undefined; readonly onLine: (line: string) => void },
): Promise<PackageResult> => {
  const others = packages.filter(each => each !== checked)
  const theirs = new Set(others.flatMap(({ files }) => files))
  // A file that this package shares with another counts as its own, so that its errors aren't
  // dropped.
  for (const file of checked.files) theirs.delete(file)
  // Output folders are relative to the config that names them. The separator at the end keeps a
  // build in "dist" from matching "dist-old/a.d.ts".
  const builds = others.flatMap(({ config, options }) =>
    [options.declarationDir, options.outDir]
      .filter(isText)
      .map(out => resolve(folder, dirname(config), out) + sep),
  )
  let [own, foreign] = [0, 0]
  let readsBuild = false
  const onEach = (line: string): void => {
    // "src/a.ts(3,5): error TS2322" gives the file src/a.ts; an error without a place gives no
    // file and counts as the package's own.
    const [error, file] = /^(?:(.+?)\(\d+,\d+\): )?error TS\d+/.exec(line) ?? []
    if (error === undefined) {
      // Because of --listFiles, tsc also prints the path of each file it read. A declaration file
      // from another package's output folder shows that its last build was used.
      readsBuild ||= line.endsWith('.d.ts') && builds.some(build => resolve(folder, line).startsWith(build))
    } else if (file !== undefined && theirs.has(resolve(folder, file))) foreign += 1
    else {
      own += 1
      onLine(line)
    }
  }
  const result = await withOwnConfig(folder, checked, packages, config =>
    runPackageProgram(folder, TSC, ['-p', config, '--listFiles'], { signal, onLine: onEach }),
  )
  // tsc fails for errors in the others' sources too. With 2 foreign errors and none of its own the
  // package passes; with no error line at all, a failed run stays failed.
  return { ...result, ok: result.ok || (foreign > 0 && !own), readsBuild }
}

const listOf = (errors: readonly string[]): string => {
  // Of 45 errors, 40 are listed and the last line tells of 5 more; up to 40 there is no such line.
  const more = errors.length - MOST_ERRORS
  const lines = [...errors.slice(0, MOST_ERRORS), ...(more > 0 ? [`…and ${more} more.`] : [])]
  return lines.map(line => `  ${line.trim()}`).join('\n')
}
