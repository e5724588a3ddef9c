/** A branch to which others push too: it takes in what they have pushed before anything builds on it. */
import { setTimeout as wait } from 'node:timers/promises'
import { messageOf } from '../../shared/basics/messageOf'
import type { MissedNews } from '../../shared/git/workBranch'
import { LandConflict } from './checkouts/errors'
import { newestDropped } from './formerTips'
import { git, WITH_HOOKS } from './git'
import { mergeIntoBase } from './mergeIntoBase'
import { localRef, originRef } from './names'
import { OWN_PUSH } from './origin'
import { gitFolders } from './plainHead'
import { hasUpstream } from './remote'
import { commitOf, hasBranch, isAncestor, originUrl } from './repository'

/** Asks origin for branches. Those who ask meanwhile share its answer. Without a connection there is none. */
export const fetchNewest = async (folder: string, branches: readonly string[]): Promise<void> => {
  if (!(await originUrl(folder))) return
  const { shared } = await gitFolders(folder)
  const fetch = async (branch: string): Promise<void> => {
    const place = `${shared}#${branch}`
    const asked = fetches.get(place) ?? askOrigin(folder, shared, branch).finally(() => fetches.delete(place))
    fetches.set(place, asked)
    await (silent.has(shared) ? Promise.race([asked, wait(LONG_MS, undefined, { ref: false })]) : asked)
  }
  await Promise.all(branches.map(fetch))
}

const askOrigin = async (folder: string, shared: string, branch: string): Promise<void> => {
  const started = performance.now()
  const hasAnswered = await git(folder, [
    'fetch',
    ...QUIETLY,
    'origin',
    `+${localRef(branch)}:${originRef(branch)}`,
  ]).then(
    () => true,
    // It may not have the branch, which is an answer too, and without a connection git says so at once.
    (error: unknown) =>
      /couldn't find remote ref/i.test(messageOf(error)) || performance.now() - started < LONG_MS,
  )
  if (hasAnswered) silent.delete(shared)
  else silent.add(shared)
}

const fetches = new Map<string, Promise<void>>()
/** The repositories whose origin let git wait in vain. It is asked again each time, and hardly waited for. */
const silent = new Set<string>()
const LONG_MS = 1000

/** The person may be pulling at this moment, and git merges what the last fetch has written down. */
const QUIETLY = ['--quiet', '--no-write-fetch-head', '--no-tags', '--no-recurse-submodules']

/** Whether a ref has commits that a branch lacks. */
export const hasNews = async (folder: string, ref: string, branch: string): Promise<boolean> =>
  !(await isAncestor(folder, ref, localRef(branch)))

/** Origin's copy of a branch, as it was last fetched, where that has commits that the branch lacks. */
export const pushedByOthers = async (folder: string, branch: string): Promise<string | undefined> => {
  const ref = originRef(branch)
  if (!(await commitOf(folder, ref)) || !(await hasBranch(folder, branch))) return undefined
  return (await hasNews(folder, ref, branch)) ? ref : undefined
}

/**
 * Has a branch take in what others have pushed to origin's copy, and says what it couldn't. What was taken out here
 * doesn't return from there. The caller holds the folder's lock.
 */
export const joinOrigin = async (folder: string, branch: string): Promise<MissedNews | undefined> => {
  const ref = await pushedByOthers(folder, branch)
  if (!ref) return undefined
  const from = `origin/${branch}`
  const dropped = await newestDropped(folder, localRef(branch), ref)
  if (!dropped) return takeIn(folder, branch, from, ref)
  const why = `Some were taken out of ${branch} here, by an amend, a rebase or a reset. ${await wayOverOrigin(folder, branch, dropped)}`
  return { base: from, behind: await countNews(folder, ref, branch), why }
}

/**
 * How the person has origin's copy of a branch follow theirs, and lose nothing that others have pushed there since. The
 * command names the commit that it replaces: by itself git goes by the last fetch, and the app fetches all the time.
 */
const wayOverOrigin = async (folder: string, branch: string, dropped: string): Promise<string> => {
  const ref = originRef(branch)
  const shortOf = async (commit: string): Promise<string> =>
    (await git(folder, ['rev-parse', '--short', commit])).trim()
  const tip = await shortOf(ref)
  const push = `push ${branch} over origin's with “git push --force-with-lease=${branch}:${tip} origin ${branch}”`
  // Those that the person has taken over already are here under other ids.
  const missing = ['--right-only', '--cherry-pick', '--no-merges', `${localRef(branch)}...${ref}`]
  if (!(await git(folder, ['rev-list', '--max-count=1', ...missing, `^${dropped}`])))
    return `To keep it so, ${push}.`
  const range = `${await shortOf(dropped)}..${tip}`
  return `To keep it so, switch to ${branch} and take over what others have pushed since, with “git cherry-pick --no-merges ${range}”. Then ${push}.`
}

/** Has a branch take in a ref, whose name the person knows as `from`, and says why where it can't. */
export const takeIn = async (
  folder: string,
  branch: string,
  from: string,
  ref: string,
): Promise<MissedNews | undefined> => {
  // Mostly the branch has nothing of its own and is checked out nowhere, so that only its name has to move.
  const hasMoved = await git(folder, ['fetch', ...QUIETLY, '.', `${ref}:${localRef(branch)}`]).then(
    () => true,
    () => false,
  )
  if (hasMoved) return undefined
  const message = `Merge ${from} into ${branch}`
  try {
    await mergeIntoBase(folder, { work: from, commit: ref, base: branch, message, isCatchUp: true })
    return undefined
  } catch (error) {
    const advice =
      error instanceof LandConflict ? `\nMerge ${from} into ${branch}, and resolve it there.` : ''
    return { base: from, behind: await countNews(folder, ref, branch), why: messageOf(error) + advice }
  }
}

const countNews = async (folder: string, ref: string, branch: string): Promise<number> =>
  Number(await git(folder, ['rev-list', '--count', `${localRef(branch)}..${ref}`]))

/** Has a branch take in what origin has at this moment, which is asked first, and says what it couldn't. */
export const joinNewest = async (folder: string, branch: string): Promise<MissedNews | undefined> => {
  await fetchNewest(folder, [branch])
  return joinOrigin(folder, branch)
}

/** Origin has commits that only the person can join with those here. The message says which, and how. */
export class Unjoined extends Error {}

/**
 * Gives origin what a branch has, joined with what others have pushed. Of two who push at the same moment, git may tell
 * one that origin refuses it. The caller holds the folder's lock.
 */
export const pushBase = async (folder: string, branch: string, tries = MOST_PUSHES): Promise<void> => {
  if (!(await originUrl(folder))) return
  const follow = (await hasUpstream(folder, branch)) ? [] : ['-u']
  const newest = (): Promise<string | undefined> => commitOf(folder, originRef(branch))
  const known = await newest()
  try {
    await git(folder, [...OWN_PUSH, ...follow, 'origin', localRef(branch)], WITH_HOOKS)
  } catch (error) {
    const isRefused = /\[remote rejected\]/.test(messageOf(error))
    const isOutrun = /\((?:fetch first|non-fast-forward)\)/.test(messageOf(error))
    if (tries <= 1 || !(isRefused || isOutrun)) throw error
    await fetchNewest(folder, [branch])
    if (isRefused && (await newest()) === known) throw error
    const missed = await joinOrigin(folder, branch)
    if (missed) throw new Unjoined(missed.why, { cause: error })
    await pushBase(folder, branch, tries - 1)
  }
}

/** A whole team may land its cards at once. */
const MOST_PUSHES = 5

/** Whether origin has a commit in a branch, as far as is known here. */
export const isOnOrigin = async (folder: string, branch: string, commit: string): Promise<boolean> =>
  isAncestor(folder, commit, originRef(branch)).catch(() => false)
