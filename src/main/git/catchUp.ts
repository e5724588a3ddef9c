/** Bringing the branch on which work lands up to the newest code, before more work begins there. */
import { unique } from '../../shared/basics/lists'
import { messageOf } from '../../shared/basics/messageOf'
import type { LeftBehind } from '../../shared/git/workBranch'
import { ensureWorkBranch } from './branches'
import { lockWorktree } from './checkouts/lock'
import { differingPaths } from './checkouts/work'
import { git, gitCommitting, tryGit, WITH_HOOKS } from './git'
import { refuseOverIgnored } from './mergeIntoBase'
import { localRef, originRef } from './names'
import { onBranch } from './onBranch'
import { pastOwnFiles } from './ownFilesAside'
import { gitFolders } from './plainHead'
import { baseBranch, commitOf, hasBranch, isAncestor, isMerging, originUrl, root } from './repository'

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

  const own = await newsOnOrigin(folder, work)
  // With commits on both sides it is the person's to join them.
  if (own && (await lacks(own)))
    await lockWorktree(folder, () =>
      moveOn(folder, { branch: work, base: work, ref: own }, ['--ff-only']),
    ).catch(() => undefined)
  if (!base || base === work) return undefined

  // Origin's first: it mostly has all that is here.
  const local = (await hasBranch(folder, base)) ? localRef(base) : undefined
  for (const ref of [await newsOnOrigin(folder, base), local]) {
    if (!ref || !(await lacks(ref))) continue
    try {
      const message = `Merge ${base} into ${work}`
      await lockWorktree(folder, () => moveOn(folder, { branch: work, base, ref }, ['--ff', '-m', message]))
    } catch (error) {
      const left = await tryGit(folder, ['rev-list', '--count', ref, '--not', localRef(work)])
      return { base, behind: Number(left), why: messageOf(error) }
    }
  }
  return undefined
}

/** Those who ask while git asks origin share its answer. Without a connection there is none. */
const fetchNewest = async (folder: string, branches: readonly string[]): Promise<void> => {
  if (!(await originUrl(folder))) return
  const fetch = async (branch: string): Promise<void> => {
    const place = `${(await gitFolders(folder)).shared}#${branch}`
    const fetched =
      fetches.get(place) ??
      tryGit(folder, ['fetch', ...QUIETLY, 'origin', `+${localRef(branch)}:${originRef(branch)}`]).finally(
        () => fetches.delete(place),
      )
    fetches.set(place, fetched)
    await fetched
  }
  await Promise.all(branches.map(fetch))
}

const fetches = new Map<string, Promise<unknown>>()

/** The person may be pulling at this moment, and git merges what the last fetch has written down. */
const QUIETLY = ['--quiet', '--no-write-fetch-head', '--no-tags', '--no-recurse-submodules']

/** Origin's copy of a branch, unless it was here already and the person has taken it back. */
const newsOnOrigin = async (folder: string, branch: string): Promise<string | undefined> => {
  const tip = await commitOf(folder, originRef(branch))
  const former = tip && (await tryGit(folder, ['reflog', 'show', '--format=%H', localRef(branch), '--']))
  return tip && !former?.split('\n').includes(tip) ? originRef(branch) : undefined
}

/** Merges a ref into a branch, wherever that is checked out. When it fails, the branch is as it was. */
const moveOn = async (
  folder: string,
  { branch, base, ref }: { readonly branch: string; readonly base: string; readonly ref: string },
  how: readonly string[],
): Promise<void> => {
  const top = await root(folder)
  // Mostly the branch has nothing of its own and is checked out nowhere, so that only its name has to move.
  const isMoved = await git(top, ['fetch', ...QUIETLY, '.', `${ref}:${localRef(branch)}`]).then(
    () => true,
    () => false,
  )
  if (isMoved) return
  await onBranch(top, branch, async checkout => {
    if (checkout === top) {
      if (await isMerging(top)) throw new Error(`A merge or cherry-pick is under way on ${branch}.`)
      await refuseOverIgnored(top, ref, branch)
    }
    const merge = ['merge', ...how, '--no-verify', '--no-autostash', '--no-overwrite-ignore', ref]
    try {
      await pastOwnFiles(checkout === top ? folder : checkout, ref, () =>
        gitCommitting(checkout, merge, WITH_HOOKS),
      )
    } catch (error) {
      const files = await differingPaths(checkout, '--diff-filter=U')
      // A merge that git refused to begin has left nothing to take back.
      if (!files.length) throw error
      await tryGit(checkout, ['merge', '--abort'])
      const advice = `Merge ${base} into ${branch}, and resolve that there.`
      throw new Error(`Both have changed ${files.join(', ')}. ${advice}`, { cause: error })
    }
  })
}
