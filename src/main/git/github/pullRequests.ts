/** Opening pull requests, and writing on them. All happens under the account that the person gave gh. */
import { cutText } from '../../../shared/basics/cutText'
import type { BranchInfo } from '../../../shared/channels/branches'
import type { NewPr, PrText } from '../../../shared/channels/github'
import { TWO_MINUTES } from '../git'
import { plainName } from '../names'
import { pushIfMissing } from '../origin'
import { gitPush } from '../remote'
import { baseBranch, currentBranch, localBranches, originUrl, root } from '../repository'
import { confirmBranch, confirmedPr } from './confirmedPr'
import { gh, ghJson, ghReady } from './gh'
import { homeOf } from './home'

export type BranchPr = PrText & { readonly base: string; readonly head: string }

export const branchInfo = async (folder: string): Promise<BranchInfo> => {
  const top = await root(folder)
  const [current, branches, remoteUrl, ready] = await Promise.all([
    currentBranch(top),
    localBranches(top),
    originUrl(top),
    ghReady(top, 10_000),
  ])
  return {
    ...(current && { current }),
    branches,
    base: await defaultBase(top, branches),
    hasRemote: Boolean(remoteUrl),
    ...(remoteUrl && { remoteUrl }),
    ghReady: ready,
  }
}

/** Where pull requests go: what git has noted as origin's default, what GitHub says, or the likeliest local branch. */
const defaultBase = async (top: string, branches: readonly string[]): Promise<string> =>
  (await baseBranch(top, [])) ??
  (await githubDefault(top)) ??
  (await baseBranch(top, branches)) ??
  branches[0] ??
  'main'

/** Pushes the checked-out branch, if that is still the one meant, and opens a pull request for it; gives its address. */
export const createPr = async (folder: string, pr: NewPr): Promise<string> => {
  const top = await root(folder)
  plainName(pr.base)
  await confirmBranch(top, pr.head)
  await gitPush(top)
  await confirmBranch(top, pr.head) // Pushing may take minutes.
  return open(top, pr, pr.draft ? ['--draft'] : [])
}

/** Opens one for a branch that has been pushed, or finds the one that is open; the last line is its address. */
export const createPrForBranch = async (folder: string, pr: BranchPr): Promise<string> => {
  const top = await root(folder)
  const head = await headOnGitHub(top, pr.head)
  try {
    return await open(top, pr, ['--head', head])
  } catch (error) {
    const address = /already exists:\s*(https?:\S+)/.exec(String(error))?.[1]
    if (!address) throw error
    return address
  }
}

/** Marks the checked-out branch's draft ready, if that is still the one with this number. */
export const markPrReady = async (folder: string, number: number): Promise<void> => {
  const top = await root(folder)
  const { url } = await confirmedPr(top, number, 'url')
  await gh(top, ['pr', 'ready', url])
}

/** A verdict is a comment and never an approval: the account that gives it opened the pull request. */
export const reviewPrForBranch = async (folder: string, head: string, body: string): Promise<void> => {
  const top = await root(folder)
  const args = ['pr', 'review', await headOnGitHub(top, head), '--comment', '--body-file', '-']
  await gh(top, args, { input: asBody(body) })
}

/** A branch as gh knows it, which names the owner of a fork too. */
const headOnGitHub = async (top: string, branch: string): Promise<string> => {
  const { fork } = await homeOf(top)
  return fork ? `${fork}:${plainName(branch)}` : plainName(branch)
}

export const commentOnPr = async (
  folder: string,
  { number }: { readonly number: number },
  body: string,
): Promise<void> => {
  const args = ['pr', 'comment', String(number), '--body-file', '-']
  await gh(await root(folder), args, { input: asBody(body) })
}

/**
 * Whether a pull request comes from a fork, and not from a branch of the repository itself, which only its own people can
 * push to. Where nobody can tell, it may. `from` names where it is said to be.
 */
export const isFromFork = async ({ folder, named, from }: NamedPull): Promise<boolean> => {
  try {
    const top = await root(folder)
    // An address may lead to a repository of the stranger's own.
    if (named.includes(':') || (from !== undefined && from !== (await homeOf(top)).remote)) return true
    const args = ['pr', 'view', named]
    return (await ghJson<{ isCrossRepository: boolean }>(top, args, 'isCrossRepository')).isCrossRepository
  } catch {
    return true
  }
}

type NamedPull = { readonly folder: string; readonly named: string; readonly from?: string | undefined }

const open = async (
  top: string,
  pr: PrText & { readonly base: string },
  more: readonly string[],
): Promise<string> => {
  // A fork needs no base of its own.
  if (!(await homeOf(top)).fork) await pushIfMissing(top, pr.base)
  const args = [
    'pr',
    'create',
    '--base',
    plainName(pr.base),
    '--title',
    pr.title,
    '--body-file',
    '-',
    ...more,
  ]
  return (await gh(top, args, { ...TWO_MINUTES, input: asBody(pr.body) })).trim()
}

/** GitHub takes some 65,000 characters, and gh no empty text. */
const asBody = (text: string): string => cutText(text, 65_000) || ' '

const githubDefault = async (top: string): Promise<string | undefined> => {
  const args = ['repo', 'view', '--json', 'defaultBranchRef', '-q', '.defaultBranchRef.name']
  // Not every repository is on GitHub.
  return (await gh(top, args, { timeoutMs: 15_000 }).catch(() => '')).trim() || undefined
}
