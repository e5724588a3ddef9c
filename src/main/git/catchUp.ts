/** Bringing the branch on which work lands up to the newest code, before more work begins there. */
import { setTimeout as wait } from 'node:timers/promises'
import { unique } from '../../shared/basics/lists'
import { messageOf } from '../../shared/basics/messageOf'
import type { LeftBehind } from '../../shared/git/workBranch'
import { ensureWorkBranch } from './branches'
import { LandConflict } from './checkouts/errors'
import { lockWorktree } from './checkouts/lock'
import { git, tryGit } from './git'
import { mergeIntoBase } from './mergeIntoBase'
import { localRef, originRef } from './names'
import { pullBase } from './origin'
import { gitFolders } from './plainHead'
import { baseBranch, baseRefs, commitOf, hasBranch, isAncestor, originUrl } from './repository'

/**
 * Has a work branch take in what others merged into it on origin, and what is new on the base, here and there. The base
 * itself stays where it is, for the person to pull. It waits for landings only where there is something to take in.
 */
export const catchUp = async (folder: string, work: string): Promise<LeftBehind | undefined> => {
  await ensureWorkBranch(folder, work)
  if (!(await hasBranch(folder, work))) return undefined
  const base = await baseBranch(folder)
  await fetchNewest(folder, unique([work, base ?? work]))
  const lacks = async (ref: string | undefined): Promise<boolean> =>
    ref !== undefined && !(await isAncestor(folder, ref, localRef(work)))

  // With commits on both sides it is the person's to join them.
  if (await lacks(await newsOnOrigin(folder, work))) await lockWorktree(folder, () => pullBase(folder, work))
  if (!base || base === work) return undefined

  // Origin's first: it mostly has all that is here.
  const local = (await hasBranch(folder, base)) ? localRef(base) : undefined
  let why: string | undefined
  for (const ref of [await newsOnOrigin(folder, base), local]) {
    if (!ref || !(await lacks(ref))) continue
    await lockWorktree(folder, () => takeIn(folder, work, base, ref)).catch((error: unknown) => {
      const advice =
        error instanceof LandConflict ? `\nMerge ${base} into ${work}, and resolve it there.` : ''
      why ??= messageOf(error) + advice
    })
  }
  if (why === undefined) return undefined
  const left = ['rev-list', '--count', ...(await baseRefs(folder, base)), '--not', localRef(work)]
  return { base, behind: Number(await tryGit(folder, left)), why }
}

/** Those who ask while git asks origin share its answer. Without a connection there is none. */
const fetchNewest = async (folder: string, branches: readonly string[]): Promise<void> => {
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

/** Origin's copy of a branch, unless it was here already and the person has taken it back. */
const newsOnOrigin = async (folder: string, branch: string): Promise<string | undefined> => {
  const tip = await commitOf(folder, originRef(branch))
  const former = tip && (await tryGit(folder, ['reflog', 'show', '--format=%H', localRef(branch), '--']))
  return tip && !former?.split('\n').includes(tip) ? originRef(branch) : undefined
}

const takeIn = async (folder: string, work: string, base: string, ref: string): Promise<void> => {
  // Mostly the branch has nothing of its own and is checked out nowhere, so that only its name has to move.
  const moving = git(folder, ['fetch', ...QUIETLY, '.', `${ref}:${localRef(work)}`])
  const hasMoved = await moving.then(
    () => true,
    () => false,
  )
  const message = `Merge ${base} into ${work}`
  if (!hasMoved)
    await mergeIntoBase(folder, { work: base, commit: ref, base: work, message, isCatchUp: true })
}
