/** Making branches and moving a folder between them. Uncommitted work is never thrown away. */
import { DATA_FOLDER, PRODUCT_ID } from '../../shared/app/brand'
import type { CheckoutAnswer } from '../../shared/channels/branches'
import { workBranchPlan } from '../../shared/git/workBranch'
import { lockIndex } from './checkouts/lock'
import { nameNow } from './formerTips'
import { A_MINUTE, git, gitAgrees, gitCommitting, tryGit, WITH_HOOKS } from './git'
import { ownMessages, underRules } from './messageRules'
import { ALL_BUT_APP_DATA, localRef, originRef, plainName } from './names'
import { NEW_FILES, pastOwnFiles } from './ownFilesAside'
import {
  baseBranch,
  commitOf,
  currentBranch,
  hasBranch,
  hasHead,
  isMerging,
  localBranches,
} from './repository'
import { changedTrackedFiles, trackedWithoutConflict } from './status'

/** The one way in which the app moves the checked-out branch. A remote branch gets a local one that tracks it. */
const switchTo = async (folder: string, name: string, { create = false } = {}): Promise<void> => {
  const [remote, before] = await Promise.all([
    create ? undefined : remoteBranchFor(folder, name),
    currentBranch(folder),
  ])
  const target = create ? ['-c', plainName(name)] : remote ? ['--track', remote] : [name]
  if (!before && !create && (await hasLooseCommits(folder)))
    throw new Error("You aren't on a branch, so your commits here would be left behind. Make a branch first.")
  try {
    await pastOwnFiles(folder, remote ?? localRef(name), () =>
      git(folder, ['switch', '--no-overwrite-ignore', ...target], WITH_HOOKS),
    )
  } catch (error) {
    // A hook that fails afterwards makes git fail too, but the switch has happened.
    const now = await currentBranch(folder)
    if (now && now !== before) return
    const refusal = error instanceof Error && blockedReason(error.message, name)
    throw refusal ? new Error(refusal, { cause: error }) : error
  }
}

/** Uncommitted work comes along to the new branch. */
export const createBranch = (folder: string, name: string): Promise<void> =>
  lockIndex(folder, () => switchTo(folder, name, { create: true }))

export const switchBranch = (folder: string, name: string): Promise<void> =>
  lockIndex(folder, () => switchTo(folder, name))

/**
 * Switches a project's folder. Changes to tracked files are only reported, unless `keep` says where they go. A commit
 * that waits for its hooks goes first, or it would end on the other branch.
 */
export const checkoutBranch = (
  folder: string,
  name: string,
  keep?: 'commit' | 'stash',
): Promise<CheckoutAnswer> => lockIndex(folder, () => checkout(folder, name, keep))

const checkout = async (
  folder: string,
  name: string,
  keep: 'commit' | 'stash' | undefined,
): Promise<CheckoutAnswer> => {
  plainName(name)
  const [files, current] = await Promise.all([changedTrackedFiles(folder), currentBranch(folder)])
  let stash: string | undefined
  if (files.length) {
    if (keep) await trackedWithoutConflict(folder)
    if (keep === 'commit') await commitBeforeSwitch(folder, current, name)
    else if (keep === 'stash') stash = await stashBeforeSwitch(folder, current, name)
    else return { dirty: files.length, files }
  }
  try {
    await switchTo(folder, name)
  } catch (error) {
    if (stash) await restoreStash(folder, stash)
    throw error
  }
  return {}
}

/**
 * Switches a project's folder, whose changes are committed on the branch that it leaves and come along as one more commit.
 * Gives the branch that alone has them where they clash with what is on the other.
 */
export const switchWithChanges = (folder: string, name: string): Promise<string | undefined> =>
  lockIndex(folder, async () => {
    const [from, before] = await Promise.all([currentBranch(folder), commitOf(folder, 'HEAD')])
    await checkout(folder, name, 'commit')
    const saved = from && (await commitOf(folder, localRef(from)))
    if (!saved || saved === before) return undefined
    try {
      await gitCommitting(folder, ['cherry-pick', '--keep-redundant-commits', saved])
      return undefined
    } catch {
      await git(folder, ['cherry-pick', '--abort'], A_MINUTE)
      return from
    }
  })

/** The newest stash, by its commit, that holds what was left on a branch when the folder went to another. */
export const editsLeftOn = async (folder: string, branch: string): Promise<string | undefined> => {
  const stashes = (await tryGit(folder, ['stash', 'list', '--format=%H %gs'])).split('\n')
  return stashes.find(each => each.includes(`: ${leftOn(branch)} `))?.split(' ')[0]
}

export const bringBackEdits = (folder: string, stash: string): Promise<void> =>
  lockIndex(folder, () => restoreStash(folder, plainName(stash)))

const leftOn = (branch: string): string => `${PRODUCT_ID}: left on ${branch} when switching to`

/** Makes the work branch when it is missing, from origin's if that has one. It is never moved or checked out. */
export const ensureWorkBranch = async (folder: string, name: string): Promise<void> => {
  if (!(await hasHead(folder)) || (await hasBranch(folder, name))) return
  const locals = await localBranches(folder)
  const other = locals.find(branch => branch.startsWith(`${name}/`) || name.startsWith(`${branch}/`))
  if (other)
    throw new Error(
      `Git can't have a branch ${name} beside ${other}. Choose another work branch in the project's settings.`,
    )
  // What has landed there would be missing from another one.
  const now = await nameNow(folder, name)
  if (now)
    throw new Error(
      `${name} is called ${now} now. Choose ${now} as the work branch in the project's settings, or make a new ${name} with “git branch ${name}” in the project's folder.`,
    )
  const plan = workBranchPlan(locals, name, await baseBranch(folder, locals))
  if (!plan.create) return
  const start = (await commitOf(folder, originRef(name)))
    ? [name, originRef(name)]
    : ['--no-track', name, plan.from === 'HEAD' ? 'HEAD' : localRef(plan.from)]
  try {
    await git(folder, ['branch', ...start])
  } catch (error) {
    // Two cards may start together.
    if (!(await hasBranch(folder, name))) throw error
  }
}

const NAMED_FILES = 5

/** Git's refusal to overwrite files, as one sentence; nothing for any other complaint. */
const blockedReason = (said: string, name: string): string | undefined => {
  if (!said.includes('would be overwritten')) return undefined
  const files = said
    .split('\n')
    .filter(line => /^\s+\S/.test(line))
    .map(line => line.trim())
  const more = files.length > NAMED_FILES ? ` and ${files.length - NAMED_FILES} more` : ''
  const [what, advice] = said.includes(NEW_FILES)
    ? ['untracked files here', 'Move or commit them']
    : ['uncommitted changes', 'Commit them']
  const named = `${files.slice(0, NAMED_FILES).join(', ')}${more}`
  return `Can't switch to ${name}: ${what} (${named}) would be overwritten by ${name}. ${advice} first. Nothing was stashed or switched.`
}

/** Whether there are commits here that no branch has. Without a branch that is checked out, nobody finds them again. */
const hasLooseCommits = async (folder: string): Promise<boolean> =>
  Boolean(await tryGit(folder, ['rev-list', '-1', 'HEAD', '--not', '--branches', '--tags', '--remotes']))

/** The remote branch that a name means while there is no local one: "origin/menu", or "menu" where only origin has it. */
const remoteBranchFor = async (folder: string, name: string): Promise<string | undefined> => {
  if (await hasBranch(folder, name)) return undefined
  const refs = [`refs/remotes/${name}`, originRef(name)]
  const commits = await Promise.all(refs.map(ref => commitOf(folder, ref)))
  return refs.find((_, at) => commits[at])
}

const commitBeforeSwitch = async (
  folder: string,
  current: string | undefined,
  name: string,
): Promise<void> => {
  if (!current)
    throw new Error(
      "You aren't on a branch, so a commit here would be left behind. Stash the changes or make a branch first.",
    )
  await git(folder, ['add', '-u', '--', ...ALL_BUT_APP_DATA], A_MINUTE)
  // Naming paths gives hooks an index that they can't write to, so it is done only when something has to stay out.
  const nothingToLeaveOut = await gitAgrees(folder, ['diff', '--cached', '--quiet', '--', DATA_FOLDER])
  const message = `Work in progress on ${current}, before switching to ${name}`
  const paths = nothingToLeaveOut ? [] : ALL_BUT_APP_DATA
  await underRules(ownMessages(message), (text, options) =>
    gitCommitting(folder, ['commit', '-m', text, '--', ...paths], options),
  )
}

/** Gives the stash's commit. Git succeeds without making one when all that changed is a submodule. */
const stashBeforeSwitch = async (
  folder: string,
  current: string | undefined,
  name: string,
): Promise<string | undefined> => {
  // Git forgets that with a stash, and a merge's commit would have one parent only.
  if (await isMerging(folder))
    throw new Error('A merge or cherry-pick is under way here. Finish it first, then switch.')
  const older = await commitOf(folder, 'refs/stash')
  const message = `${leftOn(current ?? 'a detached HEAD')} ${name}`
  await gitCommitting(folder, ['stash', 'push', '-m', message, '--', ...ALL_BUT_APP_DATA])
  const newest = await commitOf(folder, 'refs/stash')
  return newest === older ? undefined : newest
}

/** The stash goes by its commit, since every checkout of the repository adds to the same list. */
const restoreStash = async (folder: string, stash: string): Promise<void> => {
  await git(folder, ['stash', 'apply', '--index', stash], A_MINUTE)
  const place = (await git(folder, ['stash', 'list', '--format=%H'])).split('\n').indexOf(stash)
  if (place >= 0) await git(folder, ['stash', 'drop', `stash@{${place}}`])
}
