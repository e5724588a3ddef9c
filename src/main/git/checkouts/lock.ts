/** The last step that was queued on each folder. */
const lastSteps = new Map<string, Promise<unknown>>()

/**
 * Runs a step once all earlier ones on the same folder have ended, however they ended. Whoever needs two locks takes
 * that of the project's folder first.
 */
export const lockWorktree = <Result>(
  folder: string,
  step: () => Result | Promise<Result>,
): Promise<Result> => {
  const result = (lastSteps.get(folder) ?? Promise.resolve()).then(step)
  const forget = (): void => {
    if (lastSteps.get(folder) === ended) lastSteps.delete(folder)
  }
  const ended = result.then(forget, forget)
  lastSteps.set(folder, ended)
  return result
}
