/** Landing a card's branch on this computer: as one commit on its base, without moving what the person has open. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { unique } from '../../../shared/basics/lists'
import { messageOf } from '../../../shared/basics/messageOf'
import { andMore, capitalized } from '../../../shared/basics/words'
import type { WorktreeRecord } from '../../../shared/chat/work'
import type { Environment } from '../../runtimes/installFolders'
import { gitDiscard } from '../changes'
import { A_MINUTE, git, gitCommitting, tryGit, WITH_HOOKS } from '../git'
import { ownMessages, underRules } from '../messageRules'
import { literal, localRef } from '../names'
import { inTemporaryCheckout } from '../onBranch'
import { commitOf, currentBranch, root } from '../repository'
import { ignoredAmong, isUntracked, statusEntries } from '../status'
import { underWayIn } from '../underWay'
import { LandBlocked, LandConflict } from './errors'
import { markLanded } from './landed'
import { lockIndexOn } from './lock'
import { reuseDependencies } from './dependencies/reuse'
import { rebaseOnBase } from './rebasing'
import { takeOverSubmodules } from './submodules'
import { branchPaths, differingPaths, ownSubject } from './work'

/**
 * Gives the commit that the work is on its base now; none when there was nothing to land. Where the project's rule refuses
 * the message, that of the agent's own last commit stands in.
 */
export const landLocally = async (
  folder: string,
  record: WorktreeRecord,
  message: string,
  triesLeft = 3,
): Promise<string | undefined> => {
  const { base } = record
  const top = await root(folder)
  const landing = { folder, top, record, messages: [message, ...(await ownSubject(top, record))] }
  if ((await currentBranch(top)) !== base) return landElsewhere(landing)
  const end = await landInFolder(landing)
  if (end) return end.commit
  if (!triesLeft) throw new Error(`Somebody committed to ${base} each time while this was being committed.`)
  // What the person has amended or taken out meanwhile isn't the card's.
  await rebaseOnBase(record)
  return landLocally(folder, record, message, triesLeft - 1)
}

type Landing = {
  readonly folder: string
  readonly top: string
  readonly record: WorktreeRecord
  readonly messages: readonly string[]
}

/**
 * The project's folder has the base open. A commit's hooks may take minutes, in which the person commits, amends or stashes
 * in a terminal, with all that lies there. So the commit is made beside the folder, which then only moves on to it. Gives
 * nothing when the person has overtaken it.
 */
const landInFolder = async ({
  top,
  record,
  ...landing
}: Landing): Promise<{ readonly commit: string | undefined } | undefined> => {
  const { base } = record
  const begun = underWayIn(top)
  // Git couldn't take it back any more once the branch has moved on.
  if (begun) throw new LandBlocked(`Finish the ${begun} in the project's folder first, or abort it.`)
  await refuseOverEdits(top, record)
  const before = await commitOf(top, localRef(base))
  const place = { branch: base, detachedAt: before, purpose: 'land' }
  const commit = await inTemporaryCheckout(top, place, checkout =>
    squashIn(checkout, { top, record, ...landing }),
  )
  if (!commit) return { commit }
  let isThere = false
  await lockIndexOn(top, base, async () => {
    if (underWayIn(top) || (await commitOf(top, localRef(base))) !== before) return
    const flags = ['-q', '--ff-only', '--no-overwrite-ignore', '--no-autostash']
    // Git would remember it as a commit that was made elsewhere.
    const env = { GIT_REFLOG_ACTION: `commit: ${landing.messages[0]}` }
    try {
      await git(top, ['merge', ...flags, commit], { ...WITH_HOOKS, env })
    } catch (error) {
      if (HALFWAY.test(messageOf(error))) await takeBack(top, commit)
      throw error
    }
    isThere = true
  })
  return isThere ? { commit } : undefined
}

/** What git says only once it has found every file clean that it is to change, and has begun to write them. */
const HALFWAY = /^error: unable to (?:write|create) |^fatal: cannot create directory at |: smudge filter /m

/**
 * Puts back what git has begun to change: files that a full disk cut off would pass for the person's edits. The index still
 * has the old ones, since git writes it last.
 */
const takeBack = async (top: string, commit: string): Promise<void> => {
  try {
    const brought = new Set(await differingPaths(top, '--cached', commit))
    const changed = (await statusEntries(top)).map(({ path }) => path)
    await gitDiscard(
      top,
      changed.filter(path => brought.has(path)),
    )
  } catch (error) {
    console.error(`Couldn't take back what git began in ${top}`, error)
  }
}

const landElsewhere = async (landing: Landing): Promise<string | undefined> => {
  const { top, record } = landing
  const { base } = record
  let isCheckedOut = false
  try {
    return await inTemporaryCheckout(top, { branch: base, purpose: 'land' }, checkout => {
      isCheckedOut = true
      return squashIn(checkout, landing)
    })
  } catch (error) {
    if (isCheckedOut) throw error
    const said = messageOf(error)
    throw new LandBlocked(`${await wayClear(top, base, said)}\n${said}`)
  }
}

const hooksOf = async (folder: string): Promise<string> =>
  (await git(folder, ['rev-parse', '--path-format=absolute', '--git-path', 'hooks'])).trimEnd()

const hasCommitHook = async (top: string): Promise<boolean> => {
  const hooks = await hooksOf(top)
  return ['pre-commit', 'prepare-commit-msg', 'commit-msg'].some(name => existsSync(join(hooks, name)))
}

/** A project may keep its hooks in a folder that git doesn't know, and which a new checkout therefore lacks. */
const missingHooks = async (top: string, checkout: string): Promise<Environment> => {
  if (existsSync(await hooksOf(checkout))) return {}
  const count = Number(process.env.GIT_CONFIG_COUNT) || 0
  return {
    GIT_CONFIG_COUNT: String(count + 1),
    [`GIT_CONFIG_KEY_${count}`]: 'core.hooksPath',
    [`GIT_CONFIG_VALUE_${count}`]: await hooksOf(top),
  }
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

/** Merges a branch as one commit in a temporary checkout of its base. Gives that commit, if there was anything. */
const squashIn = async (
  checkout: string,
  { folder, top, record, messages }: Landing,
): Promise<string | undefined> => {
  const { branch, base } = record
  // The commit's hooks may need them.
  await reuseDependencies(folder, checkout, { clone: false })
  // What somebody commits there from now on isn't part of it.
  const work = (await git(top, ['rev-parse', '--verify', `${localRef(branch)}^{commit}`])).trim()
  await markLanded(record, work)
  try {
    // The flags hold whatever the person has set for merges.
    await gitCommitting(checkout, ['merge', '--squash', '--ff', '--no-autostash', work])
  } catch (error) {
    if (!(await differingPaths(checkout, '--diff-filter=U')).length) throw error
    throw new LandConflict(`It doesn't merge cleanly into ${base}.\n${messageOf(error)}`)
  }
  if (!(await differingPaths(checkout, '--cached')).length) return undefined
  // A formatter may lie in a submodule. Before the merge, it could be an older one than the work brings.
  if (await hasCommitHook(top)) await takeOverSubmodules(top, checkout)
  const env = await missingHooks(top, checkout)
  const others = await otherAuthors(checkout, work)
  // The person's settings could have git take a title such as "#4 Cold soup" for a comment.
  await underRules(messages, (message, options) =>
    gitCommitting(checkout, ['commit', '-q', '-m', message, ...others, '--cleanup=whitespace'], {
      ...options,
      env: { ...options.env, ...env },
    }),
  )
  if (!(await differingPaths(checkout, 'HEAD~1', 'HEAD')).length) {
    await git(checkout, ['update-ref', 'HEAD', 'HEAD~1'])
    throw new Error('Its commit came out empty. A hook of the project may undo its changes.')
  }
  return commitOf(checkout, 'HEAD')
}

/** What names everybody else who wrote some of the work, as in a pull request that a card has taken in. */
const otherAuthors = async (checkout: string, work: string): Promise<readonly string[]> => {
  const format = ['--no-merges', '--no-show-signature', '--format=%aN <%aE>']
  const authors = (await git(checkout, ['log', ...format, `HEAD..${work}`])).split('\n').filter(Boolean)
  const [own = ''] = /<.*>/.exec(await gitCommitting(checkout, ['var', 'GIT_AUTHOR_IDENT'])) ?? []
  const lines = unique(authors.filter(author => !author.endsWith(own))).map(
    author => `Co-authored-by: ${author}`,
  )
  return lines.length ? ['-m', lines.join('\n')] : []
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
 * A text that is another one once the person has changed what is in a landing's way: their edits, what git has under way
 * there, or the branch that they are on, which a rebase or a bisect gives back when it ends. It is empty when git can't say.
 */
export const folderStatus = async (folder: string): Promise<string> => {
  const flags = ['-z', '-uall', '--no-renames', '--branch', '--no-ahead-behind', NO_SUBMODULES]
  const status = await tryGit(folder, ['status', '--porcelain', ...flags])
  return status && `${ON_BRANCH}${underWayIn(folder) ?? ''}\0${status}`
}

/** The paths in such a text, with whether git knows the file. */
const dirtyFiles = (status: string): ReadonlyMap<string, boolean> =>
  new Map(
    status
      .split('\0')
      .filter(entry => entry && !entry.startsWith(ON_BRANCH))
      .map(entry => [entry.slice(3), !entry.startsWith(UNKNOWN)]),
  )

const ON_BRANCH = '## '
const UNKNOWN = '?? '

/** A landing leaves them where they were, which is no edit of the person's: a commit of it would take the update back. */
const NO_SUBMODULES = '--ignore-submodules=all'

const DETACHED = 'a detached HEAD'
const NAMED_FILES = 3

/** There may be more paths than a command line holds. */
const FROM_INPUT = ['--pathspec-from-file=-', '--pathspec-file-nul']
const asInput = (paths: readonly string[]) => ({ ...A_MINUTE, input: paths.map(literal).join('\0') })

/** What the person has changed themselves stays as it is. */
const refuseOverEdits = async (top: string, record: WorktreeRecord): Promise<void> => {
  const [changed, status, staged] = await Promise.all([
    branchPaths(top, record),
    folderStatus(top),
    differingPaths(top, '--cached', NO_SUBMODULES),
  ])
  const dirty = dirtyFiles(status)
  const overlap = changed.filter(path => dirty.has(path))
  if (overlap.length) {
    const edited = overlap.filter(path => dirty.get(path))
    const added = overlap.filter(path => !dirty.get(path))
    // A stash leaves new files where they are.
    const ways = [
      edited.length ? `commit or stash your own changes to ${andMore(edited, NAMED_FILES)}` : [],
      added.length ? `commit or move your own ${andMore(added, NAMED_FILES)}` : [],
    ].flat()
    throw new LandBlocked(`${capitalized(ways.join(', and '))} first.`, overlap)
  }
  if (staged.length)
    throw new LandBlocked('Commit or stash your staged changes first.', staged, { staged: true })
  const ignored = await ignoredAmong(top, changed)
  if (ignored.length)
    throw new LandBlocked(
      `Move your own ${andMore(ignored, NAMED_FILES)} first: git ignores that in your folder, and the card brings its own.`,
      [],
      { ignored },
    )
}
