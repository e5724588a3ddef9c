/**
 * Whether the programs that a project's folder brings may run: its scripts, tests, packages and hooks. Those of a folder
 * from elsewhere wait until the person trusts it. Whatever the app starts for a project asks here first.
 */
import { repositoryOf } from '../files/gitSettings'
import { isWithin, realPath } from '../files/isWithin'

/** The folders where they may not, or where nobody has looked yet. */
const held = new Map<string, Promise<boolean>>()

/** Says whether a folder's programs may run, as soon as that is known. */
export const letProgramsRun = (folder: string, may: boolean | Promise<boolean>): void => {
  const known = Promise.resolve(may)
  held.set(folder, known)
  const forget = (isAllowed: boolean): unknown =>
    isAllowed && held.get(folder) === known && held.delete(folder)
  known.then(forget, (error: unknown) => console.error("Couldn't look at a folder's programs", error))
}

/** Whether programs of a project may run in this place: its folder, or a checkout of a card. */
export const programsMayRun = async (place: string): Promise<boolean> => {
  const folder = [...held.keys()].find(
    each => isWithin(each, place) || isWithin(realPath(each) ?? each, place) || isCheckoutOf(each, place),
  )
  return folder === undefined || ((await held.get(folder)?.catch(() => false)) ?? true)
}

/** Whether a place lies in a further checkout of a project's repository. */
export const isCheckoutOf = (folder: string, place: string): boolean => {
  const [own, shared] = repositoryOf(place)?.places ?? []
  return own !== shared && shared === repositoryOf(folder)?.places.at(-1)
}

/** What whoever wanted to start one hears. */
export const NOT_TRUSTED =
  'This folder comes from elsewhere, so none of its programs runs until you trust it (“Trust this folder…” in the project’s menu).'
