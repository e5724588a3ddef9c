/** Working on a branch while the project's folder stays where the person has it. */
import { randomBytes } from 'node:crypto'
import { mkdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { PRODUCT_ID } from '../../shared/app/brand'
import { addCheckout } from './checkouts/adding'
import { lockIndexOn, lockWorktree } from './checkouts/lock'
import { tryGit, TWO_MINUTES } from './git'
import { plainName } from './names'
import { gitFolders, isOnlyCheckout } from './plainHead'

type Step<Result> = (checkout: string) => Promise<Result>

/** Commits to a branch where it is checked out: at the repository's top when it is there, or in a temporary checkout. */
export const onBranch = async (top: string, branch: string, step: Step<unknown>): Promise<void> => {
  if (!(await lockIndexOn(top, branch, () => step(top)))) await inTemporaryCheckout(top, { branch }, step)
}

type TemporaryCheckout = {
  readonly branch: string
  readonly detachedAt?: string | undefined
  /** What its folder is named after. */
  readonly purpose?: string
}

/** The names of the temporary checkouts whose steps run. Two projects may share a repository. */
const inUse = new Set<string>()

/** Runs a step in a checkout that lasts as long as the step: of a branch, or of one of its commits. */
export const inTemporaryCheckout = async <Result>(
  top: string,
  wanted: TemporaryCheckout,
  step: Step<Result>,
): Promise<Result> => {
  const run = (): Promise<Result> => inCheckoutOf(top, wanted, step)
  if (wanted.detachedAt) return run()
  // A branch can be in one checkout only, and two projects may share a repository.
  return lockWorktree(`${(await gitFolders(top)).shared}#${wanted.branch}`, run)
}

const inCheckoutOf = async <Result>(
  top: string,
  { branch, detachedAt, purpose = branch }: TemporaryCheckout,
  step: Step<Result>,
): Promise<Result> => {
  const name = `${PRODUCT_ID}-${purpose.replaceAll(/[^\w.-]+/g, '-').slice(0, 60)}-${randomBytes(8).toString('hex')}`
  const checkout = join(tmpdir(), name)
  const what = detachedAt ? ['--detach', checkout, plainName(detachedAt)] : [checkout, plainName(branch)]
  await mkdir(checkout, { mode: 0o700 })
  inUse.add(name)
  try {
    await addCheckout(top, checkout, what)
    return await step(checkout)
  } finally {
    await removeCheckout(top, checkout)
    inUse.delete(name)
  }
}

const TEMPORARY_NAME = new RegExp(`^${PRODUCT_ID}-[\\w.-]+-[\\da-f]{16}$`)

/** Removes the temporary checkouts that a quit or a crash left behind: each keeps its branch from everyone else. */
export const removeTemporaryCheckouts = async (folder: string): Promise<void> => {
  if (isOnlyCheckout(folder)) return
  const listing = await tryGit(folder, ['worktree', 'list', '--porcelain'])
  // The first is the repository itself.
  const [, ...checkouts] = Array.from(listing.matchAll(/^worktree (.+)$/gm), ([, path = '']) => path)
  const own = basename((await tryGit(folder, ['rev-parse', '--show-toplevel'])).trim())
  for (const checkout of checkouts) {
    const name = basename(checkout)
    if (TEMPORARY_NAME.test(name) && !inUse.has(name) && name !== own) await removeCheckout(folder, checkout)
  }
}

const removeCheckout = async (folder: string, checkout: string): Promise<void> => {
  // Node goes first because it never follows a link out of the folder. What stays is removed at the next opening.
  await rm(checkout, { recursive: true, force: true, maxRetries: 3 }).catch(() => undefined)
  // Twice, for one whose making was cut off: git keeps that locked. Where git refused to make one, there is none to forget.
  await tryGit(folder, ['worktree', 'remove', '--force', '--force', checkout], TWO_MINUTES)
}
