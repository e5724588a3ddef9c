/**
 * A card's branch and its copy on GitHub, where others may add to it: a teammate, a bot, a suggestion that somebody has
 * committed. What they did comes here before anything else is done to the branch.
 */
import type { WorktreeRecord } from '../../../shared/chat/work'
import { baseName } from '../../../shared/landing/onGitHub'
import { CARD_SENT, isAboutMessages, originsRefusal } from '../../../shared/landing/texts'
import { messageOf } from '../../../shared/basics/messageOf'
import { A_MINUTE, beginningOf, git, gitCommitting, tryGit, WITH_HOOKS } from '../git'
import { newTexts } from '../grep'
import { MessageRefused } from '../messageRules'
import { baseRef, localRef, originRef, plainName } from '../names'
import { isBranchNow } from '../github/merging'
import { following, OWN_PUSH } from '../origin'
import { hasPushed } from '../remote'
import { commitOf, forkPoint, isAncestor } from '../repository'
import { LandConflict } from './errors'
import { type Checkout, isIntact, topOf } from './places'
import { moveCommits, rebaseOnBase } from './rebasing'
import { markSeen, markSent, sentOf } from './sent'
import { markStart } from './start'
import { type Based, differingPaths, landedIn } from './work'

/**
 * Takes in what the branch's copy has gained or lost. What is new here, all of it committed, goes on top of that. Gives the
 * files that others have changed.
 */
export const takeInOthers = async (record: WorktreeRecord): Promise<readonly string[]> => {
  const top = topOf(record)
  const theirs = await newsOnCopy(record)
  if (!theirs) return []
  const { seen, sent } = await sentOf(top)
  const before = await commitOf(top, localRef(record.branch))
  if (!before) return []
  const isOnBranch = sent !== undefined && (await isAncestor(top, sent, before))
  // Somebody has taken commits off it, which this branch still has.
  const hasLost = isOnBranch && seen !== undefined && (await isAncestor(top, theirs, seen))
  if (hasLost || !(await isAncestor(top, theirs, before))) {
    // An agent has rebased it, or its checkout was made anew.
    const since = isOnBranch ? sent : await forkPoint(top, baseRef(record), before)
    const failure = await moveCommits(top, theirs, since)
    if (failure) {
      await git(top, ['update-ref', CARD_SENT, since])
      throw new LandConflict(failure.said, { onto: `origin/${record.branch}`, since: CARD_SENT })
    }
  }
  await markSent(top, theirs)
  return differingPaths(top, before, 'HEAD')
}

export const hasNews = async (checkout: Checkout): Promise<boolean> =>
  (await newsOnCopy(checkout)) !== undefined

/** The copy's newest commit, unless the branch knows of it. */
const newsOnCopy = async (checkout: Checkout): Promise<string | undefined> => {
  const { seen } = await sentOf(topOf(checkout))
  if (!seen && !(await wasPushed(checkout))) return undefined
  const theirs = await fetchCopy(checkout)
  return theirs === seen ? undefined : theirs
}

/**
 * Puts what is new since a pull request merged on top of its base, which has the rest. `head` is the last commit that the
 * pull request had.
 */
export const leaveMerged = async (record: WorktreeRecord, head: string): Promise<void> => {
  const top = topOf(record)
  const { sent } = await sentOf(top)
  const [base, branch] = [baseRef(record), localRef(record.branch)]
  const isOwn = async (commit: string | undefined): Promise<boolean> =>
    commit !== undefined &&
    (await isAncestor(top, commit, branch).catch(() => false)) &&
    !(await isAncestor(top, commit, base))
  const since = (await isOwn(head)) ? head : (await isOwn(sent)) ? sent : undefined
  const failure = since && (await moveCommits(top, base, since))
  if (failure) {
    await git(top, ['update-ref', CARD_SENT, since])
    throw new LandConflict(failure.said, { onto: baseName(record), since: CARD_SENT })
  }
  if (since) await markStart(top, base)
  else await rebaseOnBase(record)
  const copy = await fetchCopy(record)
  if (copy) await markSeen(top, copy)
}

/**
 * Whether a merged pull request has brought all that is committed on a card's branch to its base. `head` is the last commit
 * that it had. The branch may have been rebased since it was sent there.
 */
export const isMergedWhole = async (
  folder: string,
  checkout: Checkout & Partial<Based>,
  head: string,
): Promise<boolean> => {
  if (await isBranchNow(folder, checkout.branch, { headRefOid: head })) return true
  const { seen } = isIntact(checkout) ? await sentOf(topOf(checkout)) : {}
  const isInHead = seen !== undefined && (await isAncestor(folder, seen, head).catch(() => false))
  if (isInHead && (await isSent(checkout))) return true
  const { base, remote } = checkout
  if (!base) return false
  const copy = remote && `+${localRef(base)}:${baseRef({ base, remote })}`
  if (copy) await tryGit(folder, ['fetch', '--quiet', '--no-tags', remote, copy], A_MINUTE)
  return landedIn(folder, { ...checkout, base })
}

/** Whether its copy has all that is committed on a card's branch. */
export const isSent = async (checkout: Checkout): Promise<boolean> => {
  const top = topOf(checkout)
  const { sent } = await sentOf(top)
  return sent !== undefined && sent === (await commitOf(top, localRef(checkout.branch)))
}

/**
 * Pushes a card's branch over its own earlier pushes, and never over a commit that the branch never had. Where origin refuses
 * its new commits, as for what they are called, they go there as one with this message. So do those that had one of these
 * secrets only for a while: whoever has the branch could read it there.
 */
export const pushBranch = async (
  record: WorktreeRecord,
  message: string,
  secrets: readonly string[],
): Promise<void> => {
  try {
    if (!(await hadSecret(record, secrets))) await push(record)
    else if (!(await pushAsOne(record, message))) throw new Error(SECRET_IN_HISTORY)
  } catch (error) {
    if (originsRefusal(messageOf(error)) === undefined) throw error
    const refusal = await pushAsOne(record, message).then(
      isPushed => (isPushed ? undefined : error),
      (failure: unknown) => failure,
    )
    if (refusal === undefined) return
    const said = originsRefusal(messageOf(refusal))
    throw said && isAboutMessages(said) ? new MessageRefused(said, { cause: refusal }) : error
  }
}

const SECRET_IN_HISTORY =
  'An earlier commit of this branch has a password or key from your private files, so nothing was pushed. Others have had some of the branch: take the key out of its history first.'

/** Whether a secret is in the branch's new commits, but not in what they change taken together. */
const hadSecret = async (record: WorktreeRecord, secrets: readonly string[]): Promise<boolean> => {
  if (!secrets.length) return false
  const top = topOf(record)
  const [base, branch] = [baseRef(record), localRef(record.branch)]
  const since = (await sentOf(top)).sent ?? (await forkPoint(top, base, branch))
  const asText = ['--no-color', '--no-ext-diff', '--no-textconv']
  const [history, change] = await Promise.all([
    beginningOf(top, ['log', '-p', ...asText, branch, `^${since}`, `^${base}`, '--']),
    beginningOf(top, ['diff', ...asText, since, branch, '--']),
  ])
  const had = secrets.filter(secret => history.includes(secret) && !change.includes(secret))
  return (await newTexts(record.path, base, had)).length > 0
}

/** False where others have had some of the commits, which stay as they are. When it fails, all do. */
const pushAsOne = async (record: WorktreeRecord, message: string): Promise<boolean> => {
  const top = topOf(record)
  const [{ sent }, before] = await Promise.all([sentOf(top), commitOf(top, localRef(record.branch))])
  if (!before || (sent && !(await isAncestor(top, sent, before)))) return false
  const since = sent ?? (await forkPoint(top, baseRef(record), before))
  try {
    // All of the work is committed, and stays staged if the app ends here.
    await git(top, ['reset', '--soft', since])
    await gitCommitting(top, ['commit', '-q', '--allow-empty', '-m', message, '--cleanup=whitespace'])
    await push(record)
    return true
  } catch (error) {
    await git(top, ['reset', '--soft', before])
    throw error
  }
}

const push = async (checkout: Checkout): Promise<void> => {
  const top = topOf(checkout)
  const ref = localRef(checkout.branch)
  const { seen } = await sentOf(top)
  // Before the first push, origin may hold an earlier branch of the same card.
  const force = seen
    ? [`--force-with-lease=${ref}:${seen}`]
    : ['--force-with-lease', ...((await wasPushed(checkout)) ? ['--force-if-includes'] : [])]
  await git(top, [...following(checkout.branch), ...OWN_PUSH, ...force, '-u', 'origin', ref], WITH_HOOKS)
  await markSent(top, await commitOf(top, ref))
}

/**
 * Whether a branch's copy, whose newest commit is `head`, is somebody else's: a teammate's computer names its branch of a
 * card alike.
 */
export const isTheirCopy = async (checkout: Checkout, head: string): Promise<boolean> => {
  const top = topOf(checkout)
  if ((await sentOf(top)).seen || (await wasPushed(checkout)) || (await hasPushed(top, checkout.branch)))
    return false
  return !(await isAncestor(top, head, localRef(checkout.branch)).catch(() => false))
}

export const renameBranch = async (checkout: Checkout, name: string): Promise<void> => {
  await git(topOf(checkout), ['branch', '-m', plainName(checkout.branch), plainName(name)])
}

const wasPushed = async ({ branch, ...place }: Checkout): Promise<boolean> =>
  (await tryGit(topOf(place), ['config', `branch.${branch}.merge`])).trim() === localRef(branch)

/** The newest commit of the branch's copy. Once that has gone, nothing is left of it here either. */
const fetchCopy = async (checkout: Checkout): Promise<string | undefined> => {
  const top = topOf(checkout)
  const copy = originRef(checkout.branch)
  try {
    await git(
      top,
      ['fetch', '--quiet', '--no-tags', 'origin', `+${localRef(checkout.branch)}:${copy}`],
      A_MINUTE,
    )
  } catch (error) {
    if (!/couldn't find remote ref/i.test(messageOf(error))) throw error
    await tryGit(top, ['update-ref', '-d', copy])
    await markSent(top)
  }
  return commitOf(top, copy)
}
