import { currentBranch, root } from '../repository'
import { type Place, topOf } from './places'

/** The last step that was queued on each folder. */
const lastSteps = new Map<string, Promise<unknown>>()

/** Runs a step in a folder once all earlier ones there have ended, however they ended. */
export const lockWorktree = <Result>(
  folder: string,
  step: (folder: string) => Result | Promise<Result>,
): Promise<Result> => {
  const result = (lastSteps.get(folder) ?? Promise.resolve()).then(() => step(folder))
  const forget = (): void => {
    if (lastSteps.get(folder) === ended) lastSteps.delete(folder)
  }
  const ended = result.then(forget, forget)
  lastSteps.set(folder, ended)
  return result
}

/** The same for a card's checkout. */
export const lockCheckout = <Result>(place: Place, step: () => Result | Promise<Result>): Promise<Result> =>
  lockWorktree(topOf(place), step)

/**
 * For whatever changes what is staged in the project's folder. A commit takes all that is staged by the end of its
 * hooks, and they may take minutes. Ask for the folder's own lock first, if for both.
 */
export const lockIndex = async <Result>(
  folder: string,
  step: (folder: string) => Promise<Result>,
): Promise<Result> => lockWorktree(`${await root(folder)}#index`, () => step(folder))

/**
 * The same, should the folder be on a branch once it is the step's turn; gives whether it was. That may take minutes,
 * and a terminal switches at any time.
 */
export const lockIndexOn = async (
  folder: string,
  branch: string,
  step: () => Promise<unknown>,
): Promise<boolean> => {
  const isThere = async (): Promise<boolean> => (await currentBranch(folder)) === branch
  if (!(await isThere())) return false
  return lockIndex(folder, async () => {
    if (!(await isThere())) return false
    await step()
    return true
  })
}

/**
 * For pushes that the person asks for: of two at one time, the remote refuses one. A landing doesn't wait for them, since their
 * hooks, too, may take minutes.
 */
export const lockPush = <Result>(top: string, step: () => Promise<Result>): Promise<Result> =>
  lockWorktree(`${top}#push`, step)

/** Landings in one project go one at a time. Nobody takes these two locks in the other order. */
export const lockForLanding = <Result>(
  folder: string,
  place: Place,
  step: () => Promise<Result>,
): Promise<Result> => lockWorktree(folder, () => lockCheckout(place, step))
