/** Merging pull requests. A merge counts only once GitHub shows it, and only then may a branch go. */
import { switchBranch } from '../branches'
import { A_MINUTE, tryGit, TWO_MINUTES } from '../git'
import { ALL_BUT_APP_DATA, localRef, plainName } from '../names'
import { deleteRemoteBranch, pullBase } from '../origin'
import { baseBranch, commitOf, currentBranch, isAncestor, root } from '../repository'
import { statusEntries } from '../status'
import { confirmedPr } from './confirmedPr'
import { gh, ghJson } from './gh'

type PrState = {
  readonly state: 'OPEN' | 'CLOSED' | 'MERGED'
  readonly mergedAt?: string | null
  /** The newest commit of its branch. */
  readonly headRefOid?: string
}

/** How the pull request of a branch or an address stands, or that of the checked-out branch; nothing when gh can't say. */
export const prState = async (folder: string, ref?: string): Promise<PrState | undefined> => {
  try {
    return await ghJson<PrState>(
      folder,
      ['pr', 'view', ...(ref ? [plainName(ref)] : [])],
      'state,mergedAt,headRefOid',
    )
  } catch {
    return undefined // Mostly there is none.
  }
}

/** Whether a pull request holds all of a local branch. A card's revision uses the name of its earlier branch again. */
export const isBranchNow = async (
  folder: string,
  branch: string,
  { headRefOid }: Pick<PrState, 'headRefOid'>,
): Promise<boolean> => {
  const tip = await commitOf(folder, localRef(branch))
  if (!tip || !headRefOid || tip === headRefOid) return true
  // Somebody may have added to it on GitHub.
  if (!(await commitOf(folder, `${headRefOid}^{commit}`)))
    await tryGit(folder, ['fetch', 'origin', headRefOid], A_MINUTE)
  return isAncestor(folder, tip, headRefOid).catch(() => false)
}

/** Whether GitHub has merged a branch as it is now, or without one the pull request of the checked-out branch. */
export const prMerged = async (folder: string, ref?: string): Promise<boolean> => {
  const pr = await prState(folder, ref)
  if (pr?.state !== 'MERGED' && !pr?.mergedAt) return false
  return !ref || isBranchNow(folder, ref, pr)
}

/** Squashes a card's pull request. Its branches are the caller's to remove. */
export const mergePrForBranch = async (folder: string, head: string): Promise<void> => {
  const top = await root(folder)
  const pr = await prState(top, plainName(head))
  if (pr && pr.state !== 'OPEN' && !(await isBranchNow(top, head, pr))) {
    const what = pr.state === 'MERGED' ? 'already merged, with earlier work' : 'closed'
    throw new Error(`The pull request for ${head} is ${what}; this work has no open pull request.`)
  }
  await mergeConfirmed(top, 'squash', head)
}

const METHODS = ['squash', 'merge', 'rebase'] as const

type Method = (typeof METHODS)[number]

type PrBranches = Pick<PrState, 'headRefOid'> & {
  readonly number: number
  readonly url: string
  readonly headRefName: string
  readonly baseRefName: string
  /** It comes from a fork, so origin's branch of that name is another one. */
  readonly isCrossRepository: boolean
}

/** Merges the checked-out branch's pull request of this number, and tidies up as far as nothing is lost by it. */
export const mergePr = async (
  folder: string,
  method: Method,
  number: number,
  workBranch?: string,
): Promise<void> => {
  if (!METHODS.includes(method)) throw new Error(`“${method}” isn't a way to merge.`)
  const top = await root(folder)
  const pr = await confirmedPr<PrBranches>(
    top,
    number,
    'url,headRefName,baseRefName,headRefOid,isCrossRepository',
  )
  const { headRefName: head, baseRefName: base } = pr
  // By its address, since the folder may be switched in a terminal at any time.
  await mergeConfirmed(top, method, pr.url)

  const lasting = [workBranch, base, await baseBranch(top)]
  const isSpent = !lasting.includes(head) && (await isBranchNow(top, head, pr))
  // A branch that stays on origin does no harm.
  if (isSpent && !pr.isCrossRepository)
    await deleteRemoteBranch(top, head, pr.headRefOid).catch(() => undefined)
  if ((await currentBranch(top)) === head) {
    if ((await statusEntries(folder, { paths: ALL_BUT_APP_DATA })).length) return
    try {
      await switchBranch(folder, base)
    } catch {
      return // Something here is in the way, such as a note that isn't committed. The merge has happened.
    }
  }
  await pullBase(top, base)
  if (isSpent) await tryGit(top, ['branch', '-D', plainName(head)])
}

/** Gh can fail a step after the merge, and it succeeds when it has only put the pull request in a queue. */
const mergeConfirmed = async (top: string, method: Method, ref: string): Promise<void> => {
  const failure = await gh(top, ['pr', 'merge', ref, `--${method}`], TWO_MINUTES).then(
    () => new Error("GitHub hasn't merged the pull request yet. It may be waiting in a merge queue."),
    (error: unknown) => error,
  )
  if (!(await prMerged(top, ref))) throw failure
}
