/** What finished work has become on its base: mostly one commit, which is found before the branch has gone. */
import type { Timestamp } from '../../../shared/basics/timestamp'
import { cameFromElsewhere, formerTips } from '../formerTips'
import { git, tryGit } from '../git'
import { baseRef, literal, localRef } from '../names'
import { commitOf, isAncestor, root } from '../repository'
import { type Checkout, isIntact, topOf } from './places'
import { type Based, branchPaths, landedIn } from './work'

/** What finds a branch's work again once the branch has gone. */
type BranchWork = {
  /** The branch's last commit, */
  readonly tip: string
  /** and one of the files that it changed; none when there was nothing to land. */
  readonly file?: string | undefined
  /**
   * The branch's own commits are in the base: somebody has merged it by hand, or the landing made the very commit that the
   * branch has, with the same text in the same second.
   */
  readonly isInHistory: boolean
  /** Then, and when there is just one, it is that. */
  readonly only?: string | undefined
}

export const branchWork = async (folder: string, record: Based): Promise<BranchWork | undefined> => {
  const ref = localRef(record.branch)
  const tip = await commitOf(folder, ref)
  if (!tip) return undefined
  const [file] = await branchPaths(folder, record)
  const isInBase = file === undefined && (await isAncestor(folder, ref, baseRef(record)))
  const places = isInBase ? await formerTips(folder, ref) : []
  const commits = places.filter(({ how }) => COMMITTED.test(how)).length
  // A rebase may have left nothing of its own, and the branch on a commit of the base.
  const isOwn = commits === 1 && places[0] !== undefined && !cameFromElsewhere(places[0])
  return { tip, file, isInHistory: commits > 0, only: isOwn ? tip : undefined }
}

/** How git remembers that somebody committed on a branch, which may also have been only cut, and rebased. */
const COMMITTED = /^(?:commit|cherry-pick|revert|am)\b/

/** The commit that brought a branch's work to its base, if it is there and was made for that. */
export const landingCommit = async (
  folder: string,
  base: string,
  { tip, file, only }: BranchWork,
): Promise<string | undefined> => {
  if (file === undefined) return only
  const since = ['log', '--no-show-signature', '--format=%H', `${tip}..${localRef(base)}`]
  // Others may have changed the file since.
  return (
    (await git(await root(folder), [...since, '--', literal(file)])).trim().split('\n').at(-1) || undefined
  )
}

type BroughtCommit = { readonly sha: string; readonly subject: string; readonly author: string }

/** What others have committed to a branch since a moment, the newest first. Git remembers which commits were made here. */
export const broughtSince = async (
  folder: string,
  branch: string,
  at: Timestamp,
): Promise<readonly BroughtCommit[]> => {
  const ref = localRef(branch)
  const since = `--since=@${Math.max(0, Math.floor(at / 1000))} +0000`
  const flags = ['--no-show-signature', '--no-merges', since, '--format=%H%x00%s%x00%an']
  const [said, tips] = await Promise.all([
    tryGit(folder, ['log', ...flags, ref, '--']),
    formerTips(folder, ref),
  ])
  const made = new Set(tips.flatMap(tip => (cameFromElsewhere(tip) ? [] : tip.commit)))
  return said.split('\n').flatMap(line => {
    const [sha = '', subject = '', author = ''] = line.split('\0')
    return sha && !made.has(sha) ? { sha, subject, author } : []
  })
}

/** The branch's commit that its landing has taken. Git keeps it with the card's checkout. */
const LANDED_TIP = 'refs/worktree/taken'

export const markLanded = async (checkout: Checkout, commit: string): Promise<void> => {
  if (isIntact(checkout)) await git(topOf(checkout), ['update-ref', LANDED_TIP, commit])
}

/** Whether a branch that has landed here holds nothing that somebody has committed since. */
export const hasLandedWhole = async (folder: string, checkout: Based): Promise<boolean> => {
  const landed = isIntact(checkout) ? await commitOf(topOf(checkout), LANDED_TIP) : undefined
  const tip = await commitOf(folder, localRef(checkout.branch))
  // The person may have merged it by hand after a landing that failed.
  return !landed || !tip || landed === tip || landedIn(folder, checkout)
}
