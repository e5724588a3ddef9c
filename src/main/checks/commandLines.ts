/** What a run of the quick checks would start, as somebody would type it: so it is judged before it runs. */
import { isInstalled } from '../runtimes/packagePrograms'
import { PLAYWRIGHT } from './e2e'
import { TSC } from './packageConfigs'
import { readProject } from './project'
import { CHECK_STEPS, type CheckStep } from './stepResult'
import { TEST_SCRIPT, VITEST } from './unit'

export const checkCommands = async (
  cwd: string,
  only: readonly CheckStep[] = CHECK_STEPS,
): Promise<readonly string[]> => {
  const { folder, typecheck, unit, e2e } = await readProject(cwd)
  // The results come in the order of the programs listed below, so both lists have to change
  // together.
  const [hasTsc, hasVitest, hasPlaywright] = await Promise.all(
    [TSC, VITEST, PLAYWRIGHT].map(program => isInstalled(folder, program)),
  )
  // A project's own script is listed without asking whether its program is installed. The direct
  // `npx` lines need the program to be there.
  const lines: Readonly<Record<CheckStep, readonly (string | false | undefined)[]>> = {
    typecheck: typecheck === 'script' ? ['npm run typecheck'] : [typecheck && hasTsc && 'npx tsc --noEmit'],
    unit: unit === 'script' ? [TEST_SCRIPT] : [unit && hasVitest && 'npx vitest run'],
    e2e: e2e ? [e2e.build, hasPlaywright && 'npx playwright test'] : [],
  }
  // An empty `only` means every step. Lines that are false or undefined become empty lists, which
  // `flatMap` drops.
  return (only.length ? only : CHECK_STEPS).flatMap(step => lines[step].flatMap(line => line || []))
}
