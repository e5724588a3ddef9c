/** What a run of the quick checks is to do: for a change, or again for what failed. */
import { plural } from '../../shared/basics/words'
import { changedFiles } from './changedFiles'
import { e2e, LIST_SPECS, listSpecs } from './e2e'
import { isSourceFile, isTestFile, siftFiles } from './filePaths'
import type { Failures } from './lastFailures'
import { isInSpecFolder, type CheckedProject } from './project'
import { specsFor } from './specsFor'
import { CHECK_STEPS, type CheckStep, type StepResult } from './stepResult'
import { typecheck } from './typecheck'
import { TEST_SCRIPT, testScript, unit } from './unit'

/** What to check. An empty list counts as none. */
export type CheckChoice = {
  readonly only?: readonly CheckStep[] | undefined
  /** In place of those that git says have changed. */
  readonly files?: readonly string[] | undefined
  /** In place of those that the changed files suggest. */
  readonly specs?: readonly string[] | undefined
  /** The branch since which commits count as changes too. */
  readonly base?: string | undefined
}

export type Plan = {
  /** What the answer says before the steps' results, */
  heading?: string
  /** and after them. */
  readonly notes: string[]
  /**
   * Functions still to be called, so planning starts no check by itself. Each takes the signal of
   * its own run, not the one that planning had.
   */
  readonly steps: ((signal?: AbortSignal) => Promise<StepResult>)[]
}

/**
 * Settles the project's specs first, then the changed files, then the steps in the order
 * typecheck, unit, e2e. The helpers add to the one `plan` as they go, so the order of calls is
 * also the order of its notes.
 */
export const planChecks = async (
  read: CheckedProject,
  { only = [], files = [], specs = [], base }: CheckChoice,
  signal?: AbortSignal,
): Promise<Plan> => {
  const plan: Plan = { notes: [], steps: [] }
  const wanted = only.length ? only : CHECK_STEPS
  // Finding the specs may start Playwright, which a typecheck alone has no use for.
  const { project, failure } = wanted.every(step => step === 'typecheck')
    ? { project: read }
    : await withSpecs(read, signal)
  const changed = files.length
    ? await takeFiles(plan, project, files)
    : await takeChanges(plan, project, base)

  // A project without a typecheck is passed over silently, unless `only` asked for it: then
  // `planTypecheck` leaves a note.
  if (wanted.includes('typecheck') && (project.typecheck || only.length)) planTypecheck(plan, project)
  if (wanted.includes('unit')) {
    // A spec for Playwright can have the same ending as a unit test, so the folder or list of
    // specs has to tell them apart.
    const tests = changed.filter(file => isTestFile(file) && !isInSpecFolder(project, file))
    // No file comes up twice, as `isSourceFile` turns down tests. A changed `a.ts` and `a.test.ts`
    // both go in, a changed `README.md` doesn't.
    const related = [...changed.filter(isSourceFile), ...tests]
    if (related.length) planUnit(plan, project, related)
    else if (project.unit === 'vitest') plan.notes.push('No unit tests relate to the changed files.')
  }
  if (wanted.includes('e2e') && failure) {
    // The listing has already failed, so its result stands in as the e2e step and is reported like
    // any other.
    plan.steps.push(async () => failure)
  } else if (wanted.includes('e2e')) {
    await planE2e(plan, project, specs.length ? specs : await pickSpecs(plan, project, changed))
  }
  return plan
}

/**
 * Goes by the names that each step left as failed. A step with none adds nothing, and no heading
 * is set, since no changes are looked up for it.
 */
export const planRerun = async (
  project: CheckedProject,
  failures: Failures,
  signal?: AbortSignal,
): Promise<Plan> => {
  const plan: Plan = { notes: [], steps: [] }
  if (failures.typecheck.length) planTypecheck(plan, project)
  // This entry stands for the whole test script. It is no file, so `takeFiles` would leave it out.
  if (failures.unit.includes(TEST_SCRIPT)) {
    plan.steps.push(signal => testScript(project.folder, signal))
  } else {
    const files = await takeFiles(plan, project, failures.unit)
    if (files.length) planUnit(plan, project, files)
  }
  // When the listing itself failed, there are no specs to repeat. So e2e is planned anew from what
  // git says has changed, which also tries the listing again.
  if (failures.e2e.includes(LIST_SPECS)) {
    const { steps, notes } = await planChecks(project, { only: ['e2e'] }, signal)
    plan.steps.push(...steps)
    plan.notes.push(...notes)
  } else {
    await planE2e(plan, project, failures.e2e)
  }
  return plan
}

/** The project with its specs, where its configuration doesn't say where they lie. */
const withSpecs = async (
  project: CheckedProject,
  signal: AbortSignal | undefined,
): Promise<{ readonly project: CheckedProject; readonly failure?: StepResult }> => {
  if (!project.e2e || project.e2e.specFolder !== undefined) return { project }
  const found = await listSpecs(project.folder, signal)
  // Only a successful listing has the key `listed`; it is merged into a copy of the setup, and
  // `read` stays as it was.
  return 'listed' in found
    ? { project: { ...project, e2e: { ...project.e2e, ...found } } }
    : { project, failure: found }
}

const planTypecheck = ({ steps, notes }: Plan, project: CheckedProject): void => {
  if (project.typecheck) steps.push(signal => typecheck(project, signal))
  else notes.push('No typecheck here (no `typecheck` script or tsconfig.json).')
}

/**
 * Vitest is given the files, while a project's own script runs whole, whatever they are. With
 * neither, no step is added.
 */
const planUnit = ({ steps }: Plan, project: CheckedProject, files: readonly string[]): void => {
  if (project.unit === 'vitest') steps.push(signal => unit(project.folder, files, signal))
  if (project.unit === 'script') steps.push(signal => testScript(project.folder, signal))
}

const planE2e = async (plan: Plan, project: CheckedProject, names: readonly string[]): Promise<void> => {
  const setup = project.e2e
  if (!setup) return leaveOut(plan, 'no Playwright config here', names)
  const specs = await takeFiles(plan, project, names)
  // Given no spec, Playwright would run them all.
  if (specs.length) plan.steps.push(signal => e2e(project.folder, setup, specs, signal))
}

const MOST_PICKED_SPECS = 8

const pickSpecs = async (
  { notes }: Plan,
  project: CheckedProject,
  changed: readonly string[],
): Promise<readonly string[]> => {
  // With 11 specs found, the first 8 are run and the other 3 are named in a note.
  const specs = await specsFor(project, changed)
  const rest = specs.slice(MOST_PICKED_SPECS)
  if (project.e2e && !specs.length) notes.push('No e2e specs touch the changed files.')
  if (rest.length) {
    notes.push(
      `${rest.length} more e2e specs mention changed files: ${rest.join(', ')}. Pass them in \`specs\` to run them.`,
    )
  }
  return specs.slice(0, MOST_PICKED_SPECS)
}

const MOST_NAMED_CHANGES = 6

const takeChanges = async (
  plan: Plan,
  { folder }: CheckedProject,
  base: string | undefined,
): Promise<readonly string[]> => {
  const { files, baseUnknown } = await changedFiles(folder, base)
  // Of 7 files, six are named and "…" stands for the last, while the count before them still says
  // 7.
  const named =
    files.slice(0, MOST_NAMED_CHANGES).join(', ') + (files.length > MOST_NAMED_CHANGES ? ', …' : '')
  plan.heading = files.length ? `Changed: ${plural(files.length, 'file')} (${named}).` : 'Changed: nothing.'
  if (baseUnknown) plan.notes.push(`Couldn't compare with ${base}, so only uncommitted changes count.`)
  return files
}

/** Only the project's own files are handed to a program. */
const takeFiles = async (
  plan: Plan,
  { folder }: CheckedProject,
  names: readonly string[],
): Promise<readonly string[]> => {
  // A spec that failed earlier and has been deleted since ends up in the note here, and the others
  // still run. Names that lead to the same file count once.
  const { files, omitted } = await siftFiles(folder, names)
  leaveOut(plan, 'no such file in this folder', omitted)
  return files
}

const leaveOut = ({ notes }: Plan, why: string, names: readonly string[]): void => {
  // An empty list leaves no note, so callers needn't check for one.
  if (names.length) notes.push(`Left out (${why}): ${names.join(', ')}.`)
}
