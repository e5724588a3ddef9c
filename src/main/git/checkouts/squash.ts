/** Landing a card's branch on this computer: as one commit on its base, without moving what the person has open. */
import { existsSync } from 'node:fs'
import { messageOf } from '../../../shared/basics/messageOf'
import type { WorktreeRecord } from '../../../shared/chat/work'
import { A_MINUTE, git, gitCommitting, tryGit } from '../git'
import { ownMessages, underRules } from '../messageRules'
import { literal, localRef } from '../names'
import { inTemporaryCheckout } from '../onBranch'
import { commitOf, currentBranch, root } from '../repository'
import { isUntracked, statusEntries } from '../status'
import { LandBlocked, LandConflict } from './errors'
import { lockIndexOn } from './lock'
import { reuseDependencies } from './dependencies/reuse'
import { branchPaths, differingPaths, ownSubject } from './work'

/**
 * Merges in the project's folder when that is on the base, and otherwise in a checkout made for it. Gives the commit that
 * the work is on its base now; none when there was nothing to land. Where the project's rule refuses the message, that of
 * the agent's own last commit stands in.
 */
export const landLocally = async (
  folder: string,
  record: WorktreeRecord,
  message: string,
): Promise<string | undefined> => {
  const { base } = record
  const top = await root(folder)
  const messages = [message, ...(await ownSubject(top, record))]
  const land = (): Promise<boolean> => landInFolder(top, record, messages)
  let landed: string | undefined
  const landHere = async (): Promise<void> => {
    landed = await committingTo(top, base, land)
  }
  if (await lockIndexOn(top, base, landHere)) return landed
  let isCheckedOut = false
  try {
    await inTemporaryCheckout(top, { branch: base, purpose: 'land' }, async checkout => {
      isCheckedOut = true
      // The commit's hooks may need them.
      await reuseDependencies(folder, checkout, { clone: false })
      if (await squash(checkout, record, messages)) landed = await commitOf(checkout, 'HEAD')
    })
    return landed
  } catch (error) {
    if (isCheckedOut) throw error
    const said = messageOf(error)
    throw new LandBlocked(`${await wayClear(top, base, said)}\n${said}`)
  }
}

/**
 * A commit's hooks may take minutes, in which the person goes on in a terminal. Where they have stashed what is being
 * committed, the commit is empty, and made anew. Where they have begun a branch, it is on that, and the base takes it up.
 */
const committingTo = async (
  top: string,
  base: string,
  commit: () => Promise<boolean>,
  triesLeft = 3,
): Promise<string | undefined> => {
  const ref = localRef(base)
  const before = await commitOf(top, ref)
  if (!(await commit()) || !before) return undefined
  const [head = '', parent] = (await git(top, ['rev-list', '-1', '--parents', 'HEAD'])).trim().split(' ')
  const isOurs = parent === before
  if (isOurs && !(await differingPaths(top, before, head)).length) {
    await git(top, ['update-ref', 'HEAD', before, head])
    // A hook may take all of it back each time.
    if (!triesLeft) throw new Error('Its commit came out empty. A hook of the project may undo its changes.')
    return committingTo(top, base, commit, triesLeft - 1)
  }
  if ((await commitOf(top, ref)) === before) {
    if (!isOurs) throw new Error(`The project left ${base} while this was being committed.`)
    await git(top, ['update-ref', ref, head, before])
  }
  // Others may have committed there since.
  const since = ['rev-list', '--first-parent', `${before}..${ref}`]
  return (await git(top, since)).trim().split('\n').at(-1) || undefined
}

/** What the person can do about a base that git won't check out. */
const wayClear = async (top: string, base: string, said: string): Promise<string> => {
  const [, place] = /already (?:checked out|used by worktree) at '(.+)'/.exec(said) ?? []
  // Git keeps a branch for what it has begun there.
  if (place === top) return "Finish the rebase or bisect in the project's folder first."
  // Only the person knows whether it comes back, as a drive does.
  if (place && !existsSync(place))
    return `Git keeps ${base} for a checkout at ${place}, which isn't there. If it has gone for good, run “git worktree prune” in the project's folder.`
  if (place) return `Switch ${place} to another branch first: it has ${base} checked out.`
  return `Switch the project to ${base} first (it's on ${(await currentBranch(top)) ?? DETACHED}).`
}

/** Merges a branch as one commit, in a checkout of its base with nothing staged. Gives whether there was anything. */
const squash = async (
  top: string,
  { branch, base }: WorktreeRecord,
  messages: readonly string[],
): Promise<boolean> => {
  try {
    // The flags hold whatever the person has set for merges.
    const flags = ['--squash', '--ff', '--no-overwrite-ignore', '--no-autostash']
    await gitCommitting(top, ['merge', ...flags, localRef(branch)])
  } catch (error) {
    // A merge that git refused to begin has left nothing to take back.
    if (!(await differingPaths(top, '--diff-filter=U')).length) throw error
    await tryGit(top, ['reset', '--merge'], A_MINUTE)
    throw new LandConflict(`It doesn't merge cleanly into ${base}.\n${messageOf(error)}`)
  }
  const paths = await differingPaths(top, '--cached')
  if (paths.length) await commitSquash(top, messages, paths)
  return paths.length > 0
}

/**
 * Commits the person's edits to these paths and no others, and gives how many there still were. When a hook refuses,
 * what is staged is as it was.
 */
export const commitOwnEdits = async (
  folder: string,
  base: string,
  paths: readonly string[],
  message: string,
): Promise<number> => {
  const current = await currentBranch(folder)
  if (current !== base) throw new Error(`The project is on ${current ?? DETACHED}, not ${base}.`)
  const top = await root(folder)
  const asked = new Set(paths)
  const entries = await statusEntries(top)
  const edited = new Set(entries.flatMap(({ path, from }) => (from ? [path, from] : path)))
  const saved = paths.filter(path => edited.has(path))
  if (!saved.length) return 0
  // A commit takes a named file as it is on disk, but only one that git has heard of.
  const added = entries.filter(entry => isUntracked(entry) && asked.has(entry.path)).map(({ path }) => path)
  if (added.length) await git(top, ['add', ...FROM_INPUT], asInput(added))
  try {
    await underRules(ownMessages(message), (text, options) =>
      gitCommitting(top, ['commit', '-q', '-m', text, ...FROM_INPUT], { ...asInput(saved), ...options }),
    )
  } catch (error) {
    if (added.length) await tryGit(top, ['reset', '-q', ...FROM_INPUT], asInput(added))
    throw error
  }
  return saved.length
}

/**
 * A text that is another one once the person has changed what is in a landing's way: their edits, or the branch that they
 * are on, which a rebase or a bisect gives back when it ends. It is empty when git can't say.
 */
export const folderStatus = (folder: string): Promise<string> =>
  tryGit(folder, ['status', '--porcelain', '-z', '-uall', '--no-renames', '--branch', '--no-ahead-behind'])

/** The paths in such a text. */
const dirtyFiles = (status: string): readonly string[] =>
  status.split('\0').flatMap(entry => (entry.startsWith(ON_BRANCH) ? [] : entry.slice(3) || []))

const ON_BRANCH = '## '

const DETACHED = 'a detached HEAD'
const NAMED_FILES = 3

/** There may be more paths than a command line holds. */
const FROM_INPUT = ['--pathspec-from-file=-', '--pathspec-file-nul']
const asInput = (paths: readonly string[]) => ({ ...A_MINUTE, input: paths.map(literal).join('\0') })

const landInFolder = async (
  top: string,
  record: WorktreeRecord,
  messages: readonly string[],
): Promise<boolean> => {
  const [changed, status, staged] = await Promise.all([
    branchPaths(top, record),
    folderStatus(top),
    differingPaths(top, '--cached'),
  ])
  // The app was ended between this branch's merge and its commit.
  if (staged.length && !(await differingPaths(top, '--cached', localRef(record.branch))).length) {
    await commitSquash(top, messages, staged)
    return true
  }
  const dirty = new Set(dirtyFiles(status))
  const overlap = changed.filter(path => dirty.has(path))
  if (overlap.length) {
    const more = overlap.length > NAMED_FILES ? ` and ${overlap.length - NAMED_FILES} more` : ''
    const named = `${overlap.slice(0, NAMED_FILES).join(', ')}${more}`
    throw new LandBlocked(`Commit or stash your own changes to ${named} first.`, overlap)
  }
  if (staged.length)
    throw new LandBlocked('Commit or stash your staged changes first.', staged, { staged: true })
  return squash(top, record, messages)
}

const commitSquash = async (
  top: string,
  messages: readonly string[],
  paths: readonly string[],
): Promise<void> => {
  try {
    // The person's settings could have git take a title such as "#4 Cold soup" for a comment.
    await underRules(messages, (message, options) =>
      gitCommitting(top, ['commit', '-q', '-m', message, '--cleanup=whitespace'], options),
    )
  } catch (error) {
    // What an agent or a terminal has staged meanwhile stays as an edit: the reset would take it out of the files.
    const others = (await differingPaths(top, '--cached')).filter(path => !paths.includes(path))
    if (others.length) await git(top, ['restore', '--staged', ...FROM_INPUT], asInput(others))
    await tryGit(top, ['reset', '--merge'], A_MINUTE)
    throw error
  }
}
