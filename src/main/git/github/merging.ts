/** Merging pull requests. A merge counts only once GitHub shows it, and only then may a branch go. */
import { switchBranch } from '../branches'
import { A_MINUTE, tryGit, TWO_MINUTES } from '../git'
import { ALL_BUT_APP_DATA, localRef, plainName } from '../names'
import { deleteRemoteBranch, pullBase } from '../origin'
import { baseBranch, commitOf, currentBranch, isAncestor, root } from '../repository'
import { statusEntries } from '../status'
import type { CardPr } from './cardPrs'
import { confirmedPr } from './confirmedPr'
import { gh, ghJson } from './gh'

/** Whether a pull request holds all of a local branch. A card's revision uses the name of its earlier branch again. */
export const isBranchNow = async (
  folder: string,
  branch: string,
  { headRefOid }: { readonly headRefOid?: string },
): Promise<boolean> => {
  const tip = await commitOf(folder, localRef(branch))
  if (!tip || !headRefOid || tip === headRefOid) return true
  // Somebody may have added to it on GitHub.
  if (!(await commitOf(folder, `${headRefOid}^{commit}`)))
    await tryGit(folder, ['fetch', 'origin', headRefOid], A_MINUTE)
  return isAncestor(folder, tip, headRefOid).catch(() => false)
}

/**
 * Asks GitHub to merge a card's pull request as it stands. Only GitHub's next answer tells what came of that: it may wait
 * in a queue, and gh can fail a step after the merge.
 */
export const mergePrForBranch = async (
  folder: string,
  { number, head }: Pick<CardPr, 'number' | 'head'>,
): Promise<void> => {
  const top = await root(folder)
  const merge = async ([method, ...others]: readonly Method[]): Promise<void> => {
    try {
      await gh(top, ['pr', 'merge', String(number), `--${method}`, '--match-head-commit', head], TWO_MINUTES)
    } catch (error) {
      if (!others.length || !/not allowed on this repository/i.test(String(error))) throw error
      await merge(others)
    }
  }
  await merge(METHODS)
}

/** Has GitHub no longer merge it by itself, whoever has asked for that. */
export const holdCardPr = async (
  folder: string,
  { id, number, mergesLater, isQueued }: Pick<CardPr, 'id' | 'number' | 'mergesLater' | 'isQueued'>,
): Promise<void> => {
  const top = await root(folder)
  const query = 'mutation($id: ID!) { dequeuePullRequest(input: {id: $id}) { clientMutationId } }'
  if (isQueued) await gh(top, ['api', 'graphql', '-f', `query=${query}`, '-f', `id=${id}`])
  if (mergesLater) await gh(top, ['pr', 'merge', String(number), '--disable-auto'])
}

export const closeCardPr = async (folder: string, { number }: Pick<CardPr, 'number'>): Promise<void> => {
  await gh(await root(folder), ['pr', 'close', String(number)])
}

const METHODS = ['squash', 'merge', 'rebase'] as const

type Method = (typeof METHODS)[number]

type PrBranches = {
  readonly headRefOid?: string
  readonly number: number
  readonly url: string
  readonly headRefName: string
  readonly baseRefName: string
  /** It comes from a fork, so origin's branch of that name is another one. */
  readonly isCrossRepository: boolean
}

/**
 * Merges the checked-out branch's pull request of this number, and tidies up as far as nothing is lost by it. Gives whether
 * it has merged: where its base has a queue, GitHub does that later.
 */
export const mergePr = async (
  folder: string,
  method: Method,
  number: number,
  workBranch?: string,
): Promise<boolean> => {
  if (!METHODS.includes(method)) throw new Error(`“${method}” isn't a way to merge.`)
  const top = await root(folder)
  const pr = await confirmedPr<PrBranches>(
    top,
    number,
    'url,headRefName,baseRefName,headRefOid,isCrossRepository',
  )
  const { headRefName: head, baseRefName: base } = pr
  // By its address, since the folder may be switched in a terminal at any time.
  if (!(await mergeConfirmed(top, method, pr.url))) return false

  const lasting = [workBranch, base, await baseBranch(top)]
  const isSpent = !lasting.includes(head) && (await isBranchNow(top, head, pr))
  // A branch that stays on origin does no harm.
  if (isSpent && !pr.isCrossRepository)
    await deleteRemoteBranch(top, head, pr.headRefOid).catch(() => undefined)
  if ((await currentBranch(top)) === head) {
    if ((await statusEntries(folder, { paths: ALL_BUT_APP_DATA })).length) return true
    try {
      await switchBranch(folder, base)
    } catch {
      return true // Something here is in the way, such as a note that isn't committed. The merge has happened.
    }
  }
  await pullBase(top, base)
  if (isSpent) await tryGit(top, ['branch', '-D', plainName(head)])
  return true
}

/** Gh can fail a step after the merge, and it succeeds when it has only put the pull request in a queue. */
const mergeConfirmed = async (top: string, method: Method, ref: string): Promise<boolean> => {
  const failure = await gh(top, ['pr', 'merge', ref, `--${method}`], TWO_MINUTES).then(
    () => undefined,
    (error: unknown) => error,
  )
  const { state } = await ghJson<{ readonly state: string }>(top, ['pr', 'view', ref], 'state').catch(() => ({
    state: '',
  }))
  if (state !== 'MERGED' && failure !== undefined) throw failure
  return state === 'MERGED'
}
