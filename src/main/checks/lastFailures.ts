/** What failed when a folder was last checked, by whichever agent. It lasts until the app quits. */
import type { CheckStep, StepResult } from './stepResult'

export type Failures = Readonly<Record<CheckStep, readonly string[]>>

const NONE: Failures = { typecheck: [], unit: [], e2e: [] }

const byFolder = new Map<string, Failures>()

/** Nothing when no failure is left. */
export const lastFailures = (folder: string): Failures | undefined => byFolder.get(folder)

/** A step that didn't run keeps its earlier failures. */
export const rememberFailures = (folder: string, results: readonly StepResult[]): void => {
  const failures = { ...(byFolder.get(folder) ?? NONE) }
  for (const { step, failed } of results) failures[step] = failed
  if (Object.values(failures).some(failed => failed.length)) byFolder.set(folder, failures)
  else byFolder.delete(folder)
}
