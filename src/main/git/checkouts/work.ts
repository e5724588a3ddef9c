/** The work in a card's checkout: what is there, and getting all of it onto the card's branch. */
import { existsSync } from 'node:fs'
import { lstat } from 'node:fs/promises'
import { devNull } from 'node:os'
import { join, posix } from 'node:path'
import { DATA_FOLDER } from '../../../shared/app/brand'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { WorktreeRecord } from '../../../shared/chat/work'
import { stageAll } from '../changes'
import { keepOutOfCommits } from '../excludeList'
import { git, gitCommitting, gitEntries, tryGit } from '../git'
import { underRules } from '../messageRules'
import { baseRef, literal, localRef } from '../names'
import { currentBranch, forkPoint, root } from '../repository'
import { ignoredAmong, isUnmerged, isUntracked, statusEntries } from '../status'
import { underWayIn } from '../underWay'
import { CheckoutUnready } from './errors'
import { type Checkout, isHalfMade, isIntact, ownerOf, type Place, prefixOf, topOf } from './places'
import { isEnvFile } from './setup'
import { droppedBase } from './start'
import { submodulesBehind, submodulesOf, submoduleWithWork, updateSubmodules } from './submodules'

export type Based = Checkout & Pick<WorktreeRecord, 'base' | 'remote'>

/**
 * The paths that aren't committed. When some work wouldn't reach the branch by a commit, it fails and
 * says why, and then nothing may be done to the checkout.
 */
const uncommittedIn = async (checkout: Checkout & Partial<Based>): Promise<readonly string[]> => {
  const { branch, base, remote } = checkout
  const ofBase = base && baseRef({ base, remote })
  const top = topOf(checkout)
  // Git would take it for a part of whatever repository lies above.
  if (!isIntact(checkout)) throw new Error(`${top} isn't a whole checkout any more.`)
  const begun = underWayIn(top)
  if (begun) throw new CheckoutUnready(`A ${begun} is under way in the checkout. Finish it or abort it.`)

  const [current, entries, pointers] = await Promise.all([
    currentBranch(top),
    statusEntries(top),
    newPointers(top, ofBase),
  ])
  if (current !== branch) {
    const where = current ?? 'a detached HEAD'
    throw new CheckoutUnready(
      `The checkout is on ${where}, not on ${branch}. Bring its work back to that branch.`,
    )
  }
  const unmerged = entries.filter(isUnmerged).map(({ path }) => path)
  if (unmerged.length) throw new CheckoutUnready(`Conflicts aren't resolved in ${unmerged.join(', ')}.`)
  const untracked = entries.filter(isUntracked).map(({ path }) => path)
  const [nested] = [...untracked.filter(path => path.endsWith('/')), ...pointers]
  if (nested) {
    throw new CheckoutUnready(
      `${nested} is a git repository of its own, so its files wouldn't be committed. Remove its .git folder and add the files.`,
    )
  }
  const paths = entries.map(({ path }) => path)
  const submodule = await submoduleWithWork(top, ofBase, paths)
  // No conflict: an agent doesn't push, so it could only get past this by giving that work up.
  if (submodule) {
    throw new Error(
      `The submodule ${submodule} has changes that exist only in ${top}. Commit and push them there, or take them out.`,
    )
  }
  return paths
}

/** Whether a checkout holds work that its branch doesn't. What the app itself writes there is none. */
export const hasUncommitted = async (checkout: Checkout): Promise<boolean> => {
  if (!existsSync(topOf(checkout)) || isHalfMade(checkout)) return false
  const appData = `${prefixOf(checkout)}${DATA_FOLDER}/`
  return (await uncommittedIn(checkout)).some(path => !path.startsWith(appData))
}

/**
 * Commits whatever isn't yet, but for new environment files, and takes out again what no history should have. Gives whether
 * there was anything.
 */
export const commitAll = async (
  checkout: Checkout & Partial<Based>,
  message: string,
  { hooks = true, author }: { readonly hooks?: boolean; readonly author?: string } = {},
): Promise<boolean> => {
  const uncommitted = await uncommittedIn(checkout)
  const top = topOf(checkout)
  const { base, remote } = checkout
  const ofBase = base && baseRef({ base, remote })
  const behind = ofBase && uncommitted.length ? await submodulesBehind(top, ofBase, uncommitted) : []
  if (behind.length) await updateSubmodules(top, behind)
  if (uncommitted.length) await stageAll(top)
  // What is only kept aside goes nowhere, and has all of the work.
  const takenOut = ofBase ? await takeOut(top, ofBase, hooks ? LARGEST_FILE : Infinity) : []
  if (!uncommitted.length && !takenOut.length) return false
  const staged = await git(top, ['diff', '--cached', '--name-status', '--no-renames', '-z'])
  const changes = Array.from(staged.matchAll(/(.)\0([^\0]+)\0/g), ([, letter, path = '']) => ({
    letter,
    path,
  }))
  const keptOut = changes.filter(
    ({ letter, path }) =>
      // Without its server, a submodule is still behind.
      behind.includes(path) || (letter === 'A' && isEnvFile(inProject(checkout, path))),
  )
  if (keptOut.length) await git(top, ['reset', '-q', '--', ...keptOut.map(({ path }) => literal(path))])
  if (changes.length === keptOut.length) return false
  // Whoever goes on with a rebase after a conflict has git read "#4 Cold soup" as a comment, and find no message.
  const subject = message.startsWith('#') ? `Card ${message}` : message
  const commit = ['commit', '-q', ...(author ? ['--author', author] : []), '-m']
  if (hooks) {
    const messages = [subject, ...(await ownSubject(top, checkout))]
    await underRules(messages, (text, options) => gitCommitting(top, [...commit, text], options))
  } else await gitCommitting(top, [...UNASKED, ...commit, subject])
  return true
}

/** GitHub refuses a branch for good once its history has a larger one. */
const LARGEST_FILE = 100 * 1024 ** 2

/**
 * Agents commit too, so this looks at all that a branch has added: at files that are too large, and at links in the place of
 * what the project's folder has and git ignores. To put such a link there, git would delete that without a word.
 */
const takeOut = async (top: string, base: string, largest: number): Promise<readonly string[]> => {
  // A file that was only moved is in the history already.
  const isNew = ['--diff-filter=A', '--find-renames=100%']
  const shown = ['diff', '--cached', '--raw', '--no-abbrev', '-z', ...AS_IT_IS, ...isNew]
  const added = await tryGit(top, [...shown, '--merge-base', base, '--'])
  const files = Array.from(
    added.matchAll(/:0+ (\d+) 0+ (\S+) A\0([^\0]+)/g),
    ([, mode, blob = '', path = '']) => ({ isLink: mode === '120000', blob, path }),
  )
  if (!files.length) return []
  // As git has stored it: a filter may have put a mere pointer in the place of a large file.
  const asked = { input: files.map(({ blob }) => blob).join('\n') }
  const sizes = (await git(top, ['cat-file', '--batch-check=%(objectsize)'], asked)).split('\n')
  const large = files.flatMap(({ path }, at) => (Number(sizes[at]) > largest ? path : []))
  const links = files.flatMap(({ isLink, path }) => (isLink ? path : []))
  const folder = links.length ? ownerOf(top) : undefined
  const paths = [...large, ...(folder ? await ignoredAmong(await root(folder), links) : [])]
  if (paths.length) {
    await git(top, ['update-index', '--force-remove', '-z', '--stdin'], { input: paths.join('\0') })
  }
  await keepOutOfCommits(top, large)
  return paths
}

/** What the newest commit of a branch's own is called, if it has any. */
export const ownSubject = async (
  folder: string,
  { branch, base }: Pick<Checkout, 'branch'> & Partial<Based>,
): Promise<readonly string[]> => {
  if (!base) return []
  const newest = ['log', '-1', '--no-merges', '--no-show-signature', '--format=%s']
  const subject = await tryGit(folder, [...newest, `${localRef(base)}..${localRef(branch)}`, '--'])
  return subject.trim() ? [subject.trim()] : []
}

/** Unlike "--no-verify", this keeps out every hook. Nor does such a commit ask for the passphrase of a signature. */
export const UNASKED = ['-c', `core.hooksPath=${devNull}`, '-c', 'commit.gpgSign=false']

/** When something last changed in a checkout: by its newest commit, or a file that isn't committed. */
export const lastActivity = async (folder: string, checkout: Checkout): Promise<Timestamp> => {
  const top = topOf(checkout)
  const isThere = isIntact(checkout)
  const newest = [
    'log',
    '-1',
    '--no-show-signature',
    '--format=%ct',
    isThere ? 'HEAD' : localRef(checkout.branch),
  ]
  let latest = Number(await git(isThere ? top : folder, [...newest, '--'])) * 1000
  for (const { path } of isThere ? await statusEntries(top) : []) {
    const { mtimeMs } = await lstat(join(top, path)).catch(() => lstat(top))
    latest = Math.max(latest, mtimeMs)
  }
  return latest
}

/**
 * The paths that a branch has changed since it left its base, from the repository's top. What has been taken out of the
 * base since then isn't the branch's own.
 */
export const branchPaths = async (folder: string, record: Based): Promise<readonly string[]> => {
  const branch = localRef(record.branch)
  // Without its checkout, nothing tells.
  const dropped = await droppedBase(record).catch(() => undefined)
  return differingPaths(folder, ...(dropped ? [dropped, branch] : [`${baseRef(record)}...${branch}`]))
}

/** The same as the project names them. */
export const branchFiles = async (folder: string, checkout: Based): Promise<readonly string[]> =>
  (await branchPaths(folder, checkout)).map(path => inProject(checkout, path))

/** Whether all that is committed on a checkout's branch is in the base, by a merge or a squash. Where git can't tell, it isn't. */
export const landedIn = async (folder: string, checkout: Based): Promise<boolean> => {
  try {
    const [own, different] = await Promise.all([
      branchPaths(folder, checkout),
      differingPaths(folder, baseRef(checkout), localRef(checkout.branch)).then(paths => new Set(paths)),
    ])
    return !own.some(path => different.has(path))
  } catch {
    return false
  }
}

/** The paths that a checkout has taken in from its base since it stood on a commit, from the repository's top. */
export const changedByBase = async (checkout: Based, commit: string): Promise<readonly string[]> => {
  const [top, base] = [topOf(checkout), baseRef(checkout)]
  return differingPaths(top, await forkPoint(top, base, commit), await forkPoint(top, base, 'HEAD'))
}

/** What a diff with these arguments names, whatever the person has set for diffs. A rename is both its paths. */
export const differingPaths = (folder: string, ...what: readonly string[]): Promise<readonly string[]> =>
  gitEntries(folder, ['diff', '--name-only', '-z', ...AS_IT_IS, ...what, '--'])

const AS_IT_IS = ['--no-renames', '--no-relative', '--ignore-submodules=none']

/** Repositories that were added as a mere pointer to their commit, and are no submodules that one could fetch. */
const newPointers = async (top: string, base: string | undefined): Promise<readonly string[]> => {
  const since = base ? ['--merge-base', base] : []
  // Without its base a branch can't land, and whoever tries hears so.
  const added = await tryGit(top, ['diff', '--cached', '--raw', '-z', ...AS_IT_IS, ...since, '--'])
  const pointers = Array.from(
    added.matchAll(/:(?!160000)\d+ 160000 [^\0]+\0([^\0]+)/g),
    ([, path = '']) => path,
  )
  if (!pointers.length) return []
  const submodules = await submodulesOf(top)
  return pointers.filter(path => !submodules.includes(path))
}

const inProject = (place: Place, path: string): string => posix.relative(`/${prefixOf(place)}`, `/${path}`)
