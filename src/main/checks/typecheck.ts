/** The step that checks the whole project's types. */
import { plural } from '../../shared/basics/words'
import { runPackageProgram } from '../runtimes/packagePrograms'
import { runShell } from '../runtimes/runShell'
import type { CheckedProject } from './project'
import { linesOf, passed, tail, type StepResult } from './stepResult'

const TSC = { name: 'tsc', packages: ['typescript'] }
const MOST_ERRORS = 40

export const typecheck = async (project: CheckedProject, signal?: AbortSignal): Promise<StepResult> => {
  const byScript = project.typecheck === 'script'
  const command = byScript ? 'npm run typecheck' : 'npx tsc --noEmit'
  const { ok, output } = byScript
    ? await runShell(project.folder, command, undefined, signal)
    : await runPackageProgram(project.folder, TSC, ['--noEmit'], { signal })
  if (ok) return passed('typecheck', `Typecheck passed (${command}).`)

  const errors = linesOf(output).filter(line => /error TS\d+/.test(line))
  return {
    step: 'typecheck',
    ok,
    line: `Typecheck failed (${command}): ${errors.length ? plural(errors.length, 'error') : 'see below'}.`,
    detail: errors.length ? listOf(errors) : tail(output, 30),
    failed: [command],
  }
}

const listOf = (errors: readonly string[]): string => {
  const more = errors.length - MOST_ERRORS
  const lines = [...errors.slice(0, MOST_ERRORS), ...(more > 0 ? [`…and ${more} more.`] : [])]
  return lines.map(line => `  ${line.trim()}`).join('\n')
}
