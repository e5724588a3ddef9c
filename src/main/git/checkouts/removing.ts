/** The ends of a card's checkout. Whoever calls one knows that its work is elsewhere, or isn't wanted. */
import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { messageOf } from '../../../shared/basics/messageOf'
import { isWithin } from '../../files/isWithin'
import { git, tryGit, TWO_MINUTES } from '../git'
import { plainName } from '../names'
import { deleteRemoteBranch } from '../origin'
import { hasBranch } from '../repository'
import { type Checkout, copiedNotes, goneCheckouts, isHalfMade, topOf } from './places'
import { commitAll } from './work'

/** Removes a checkout with all that isn't committed there. What stays is found by the next sweep. */
export const removeWorktree = async (
  folder: string,
  checkout: Checkout,
  deleteBranch: boolean,
): Promise<void> => {
  const top = topOf(checkout)
  if (isWithin(top, folder)) return
  await git(folder, [...REMOVE, top], TWO_MINUTES).catch(async () => {
    await rm(top, { recursive: true, force: true, maxRetries: 3 }).catch(() => undefined)
    await tryGit(folder, [...REMOVE, top])
  })
  if (deleteBranch) await tryGit(folder, ['branch', '-D', '--', checkout.branch])
}

/**
 * Has git forget the app's checkouts whose folders have gone, and in a copied project those of the original: each keeps
 * its branch from everyone else. "prune" would forget the person's own as well, which may be on a drive that isn't
 * connected now.
 */
export const forgetGoneCheckouts = async (folder: string, branch: string): Promise<void> => {
  for (const top of await goneCheckouts(folder, branch)) await tryGit(folder, [...REMOVE, top])
  // Git refuses to remove what another repository has.
  for (const notes of copiedNotes(folder, branch)) await rm(notes, { recursive: true, force: true })
}

/** Twice by force, for one that is locked. */
const REMOVE = ['worktree', 'remove', '--force', '--force']

/** Removes a checkout but not its work, which goes on under another branch name. No hook has a say in that. */
export const setAsideWorktree = async (
  folder: string,
  checkout: Checkout,
  name: string,
  message: string,
): Promise<string> => {
  const rename = (): Promise<string> =>
    git(folder, ['branch', '-m', plainName(checkout.branch), plainName(name)])
  // Once it has that name, all of it is there, and a kill has left at most a part of the checkout.
  const isKept = !(await hasBranch(folder, checkout.branch)) && (await hasBranch(folder, name))
  const hasFiles = !isKept && existsSync(topOf(checkout)) && !isHalfMade(checkout)
  if (hasFiles) {
    await commitAll(checkout, message, { hooks: false })
    await rename()
  }
  await removeWorktree(folder, checkout, false)
  if (!isKept && !hasFiles) await rename()
  return name
}

/**
 * After its pull request has merged, removes all of a card's checkout. `merged` is the last commit that the pull request had.
 * Gives the reason when origin's branch stays.
 */
export const cleanupMerged = async (
  folder: string,
  checkout: Checkout,
  merged: string | undefined,
): Promise<string | undefined> => {
  const problem = await deleteRemoteBranch(folder, checkout.branch, merged).then(() => undefined, messageOf)
  await removeWorktree(folder, checkout, true)
  return problem
}
