/** The step that checks the whole project's types. */
import { dirname, resolve } from 'node:path'
import { isRecord, isText } from '../../shared/basics/shapes'
import { plural } from '../../shared/basics/words'
import { textInFolder } from '../files/inFolder'
import { runPackageProgram } from '../runtimes/packagePrograms'
import { commandShell } from '../runtimes/platform'
import { type CommandResult, runCommand } from '../runtimes/runShell'
import { asArgument, relativePath } from './filePaths'
import type { CheckedProject } from './project'
import { passed, tail, type StepResult } from './stepResult'

const TSC = { name: 'tsc', packages: ['typescript'] }
const TSCONFIG = 'tsconfig.json'
const MOST_ERRORS = 40

export const typecheck = async (project: CheckedProject, signal?: AbortSignal): Promise<StepResult> => {
  const { folder } = project
  const errors: string[] = []
  const onLine = (line: string): void => {
    if (/error TS\d+/.test(line)) errors.push(line)
  }
  const options = { signal, onLine }
  const commands: string[] = []
  const runs: CommandResult[] = []
  if (project.typecheck === 'script') {
    commands.push('npm run typecheck')
    runs.push(await runCommand(folder, commandShell('npm run typecheck'), options))
  } else {
    for (const config of await configsOf(folder, signal)) {
      const args = ['--noEmit', ...(config === TSCONFIG ? [] : ['-p', asArgument(config)])]
      commands.push(`npx tsc ${args.join(' ')}`)
      runs.push(await runPackageProgram(folder, TSC, args, options))
    }
  }
  const command = commands.join(', ')
  const failure = runs.find(({ ok }) => !ok)
  if (!failure) return passed('typecheck', `Typecheck passed (${command}).`)

  const { ok, output } = failure
  return {
    step: 'typecheck',
    ok,
    line: `Typecheck failed (${command}): ${errors.length ? plural(errors.length, 'error') : 'see below'}.`,
    detail: errors.length ? listOf(errors) : tail(output, 30),
    failed: [command],
  }
}

/**
 * The configurations that hold a project's files. One that only refers to others checks nothing by itself, and the
 * compiler's own way to follow references writes files.
 */
const configsOf = async (folder: string, signal: AbortSignal | undefined): Promise<readonly string[]> => {
  const holders: string[] = []
  const configs = new Set([TSCONFIG])
  for (const config of configs) {
    const { files, references } = await settingsOf(folder, config, signal)
    const referred = (Array.isArray(references) ? references : [])
      .flatMap((reference: unknown) => (isRecord(reference) && isText(reference.path) ? reference.path : []))
      .map(path => resolve(folder, dirname(config), path, path.endsWith('.json') ? '' : TSCONFIG))
    if (!referred.length || (Array.isArray(files) && files.length)) holders.push(config)
    else for (const path of referred) configs.add(relativePath(folder, path))
  }
  return holders.length ? holders : [TSCONFIG]
}

/** What the compiler makes of a configuration, asked only where that may have references. */
const settingsOf = async (
  folder: string,
  config: string,
  signal: AbortSignal | undefined,
): Promise<Readonly<Record<string, unknown>>> => {
  if (!textInFolder(folder, config, 2 ** 20)?.includes('references')) return {}
  const { output } = await runPackageProgram(folder, TSC, ['--showConfig', '-p', asArgument(config)], {
    signal,
  })
  try {
    const settings: unknown = JSON.parse(output)
    return isRecord(settings) ? settings : {}
  } catch {
    return {} // It lists more files than are kept of an output, or it is broken, which the check will say.
  }
}

const listOf = (errors: readonly string[]): string => {
  const more = errors.length - MOST_ERRORS
  const lines = [...errors.slice(0, MOST_ERRORS), ...(more > 0 ? [`…and ${more} more.`] : [])]
  return lines.map(line => `  ${line.trim()}`).join('\n')
}
