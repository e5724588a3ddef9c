/**
 * Checks an agent's change in one call: the types, the unit tests that relate to it, and the end-to-end specs that
 * mention it. The answer has a line for each step, and details only of what failed.
 */
import { lastFailures, rememberFailures } from './lastFailures'
import { planChecks, planRerun, type CheckChoice, type Plan } from './plan'
import { readProject } from './project'
import type { StepResult } from './stepResult'

export { CHECK_STEPS } from './stepResult'

type QuickCheckOptions = CheckChoice & {
  /** Runs only what failed the last time in this folder, whatever else is chosen. */
  readonly failed?: boolean | undefined
}

type QuickCheckAnswer = { readonly ok: boolean; readonly text: string }

/** A run that the signal stopped is not ok, and leaves the remembered failures as they were. */
export const runQuickChecks = async (
  cwd: string,
  options: QuickCheckOptions,
  signal?: AbortSignal,
): Promise<QuickCheckAnswer> => {
  const project = await readProject(cwd)
  const failures = options.failed ? lastFailures(project.folder) : undefined
  if (options.failed && !failures) return { ok: false, text: NOTHING_FAILED }
  const plan = failures
    ? await planRerun(project, failures, signal)
    : await planChecks(project, options, signal)

  const results: StepResult[] = []
  for (const step of plan.steps) {
    if (!signal?.aborted) results.push(await step(signal))
  }
  if (signal?.aborted) return { ok: false, text: 'The checks were stopped before they finished.' }
  rememberFailures(project.folder, results)
  return answerOf(plan, results)
}

const NOTHING_FAILED =
  'Nothing failed in the last run_checks here. Call run_checks without `failed` to check your changes.'

const FIX_THESE =
  'Fix these, then re-run just the failures with run_checks({ failed: true }), and once more without it before you finish.'

const answerOf = ({ heading, notes }: Plan, results: readonly StepResult[]): QuickCheckAnswer => {
  const ok = results.every(result => result.ok)
  const lines = [
    heading,
    ...results.flatMap(({ line, detail }) => [line, detail]),
    ...notes,
    !ok && FIX_THESE,
    !results.length && 'Nothing to run.',
  ]
  return { ok, text: lines.filter(Boolean).join('\n') }
}
