/**
 * What git's own files tell of the place where a folder stands. Starting git holds up the engine, and these questions are
 * asked all the time. Where the files leave a doubt they give nothing, and git has to be asked.
 */
import { existsSync, statSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { PRODUCT_ID } from '../../shared/app/brand'
import { repositoryOf } from '../files/gitSettings'

type GitFolders = {
  /** What belongs to this checkout alone. */
  readonly own: string
  /** What all checkouts of the repository have in common. */
  readonly shared: string
}

type Head = {
  readonly branch?: string | undefined
  /** Unknown also where the branch has none yet, or git has packed it. */
  readonly commit?: string | undefined
}

/** Where git keeps what it knows of a folder that is the top of a checkout. */
export const gitFolders = async (folder: string): Promise<GitFolders> => {
  const own = join(folder, '.git')
  // In a further checkout this is a file, which names the place.
  const link = await textOf(own)
  if (link === undefined) return { own, shared: own }
  const linked = resolve(folder, link.replace(/^gitdir: /, ''))
  return { own: linked, shared: resolve(linked, (await textOf(join(linked, 'commondir'))) ?? '') }
}

export const plainHead = async (folder: string): Promise<Head> => {
  const { own, shared } = await gitFolders(folder)
  const head = await textOf(join(own, 'HEAD'))
  // A repository that keeps its branches elsewhere has a name here that no branch can have.
  const branch = /^ref: refs\/heads\/([\w/-]+)$/.exec(head ?? '')?.[1]
  if (!branch) return { commit: commitIn(head) }
  const tip = await tipOf(shared, branch)
  // A branch may only be another name of a second one.
  return tip?.startsWith('ref:') ? {} : { branch, commit: commitIn(tip) }
}

/** The commit that "HEAD" or a branch's full name stands for. */
export const plainCommit = async (folder: string, ref: string): Promise<string | undefined> => {
  if (ref === 'HEAD') return (await plainHead(folder)).commit
  const branch = /^refs\/heads\/([\w-]+(?:\/[\w-]+)*)$/.exec(ref)?.[1]
  return branch && commitIn(await tipOf((await gitFolders(folder)).shared, branch))
}

/** Whether a folder's repository, if it is in one, has no second checkout: most have never had one. */
export const isOnlyCheckout = (folder: string): boolean => {
  const shared = repositoryOf(folder)?.places.at(-1)
  return shared === undefined || !existsSync(join(shared, 'worktrees'))
}

/** The names of refs that all checkouts have in common: branches here and as remotes have them, and the app's own. */
const SHARED_REF = new RegExp(`^refs/(?:heads|remotes|${PRODUCT_ID})(?:/[\\w-]+)+$`)

/** Whether there surely is no ref with this full name. */
export const surelyLacks = async (folder: string, ref: string): Promise<boolean> => {
  const shared = repositoryOf(folder)?.places.at(-1)
  if (shared === undefined || !SHARED_REF.test(ref)) return false
  // A repository that keeps its branches elsewhere has a file in place of this folder.
  if (!statSync(join(shared, 'refs', 'heads'), { throwIfNoEntry: false })?.isDirectory()) return false
  // In this order, because git packs a branch before it takes the file away.
  if (existsSync(join(shared, ref))) return false
  return !(await textOf(join(shared, 'packed-refs')))?.split('\n').some(line => line.endsWith(` ${ref}`))
}

const tipOf = (shared: string, branch: string): Promise<string | undefined> =>
  textOf(join(shared, 'refs', 'heads', branch))

const commitIn = (text: string | undefined): string | undefined => /^[\da-f]{40,64}$/.exec(text ?? '')?.[0]

/** Without the line end; nothing for a folder, or where there is no file. */
const textOf = async (file: string): Promise<string | undefined> => {
  try {
    return (await readFile(file, 'utf8')).replace(/\r?\n$/, '')
  } catch {
    return undefined
  }
}
