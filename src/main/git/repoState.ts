/** What a folder's repository is, and where it stands. */
import type { RepoState } from '../../shared/channels/branches'
import { BRANCH_FORMAT, parseAheadBehind, parseBranches, repoLabel } from '../../shared/git/branches'
import { hasOnlyMerges } from './branchDiff'
import { editsLeftOn } from './branches'
import { ghReadyLately, isGitHub } from './github/gh'
import { tryGit } from './git'
import { localRef } from './names'
import { baseBranch, baseRefs, currentBranch, hasHead, isRepo, originUrl } from './repository'
import { changedTrackedFiles } from './status'

/**
 * A part that isn't known, such as the current branch on a detached HEAD, is left out of the
 * result and not set to undefined.
 */
export const repoState = async (folder: string, workBranch?: string): Promise<RepoState> => {
  if (!(await isRepo(folder)))
    return { git: false, repo: repoLabel(folder), branches: [], dirty: 0, hasCommits: false, canPr: false }
  // None of these needs another's answer, so they run side by side. The base has to wait, as it is
  // chosen with the local names from the listing.
  const [listing, current, remoteUrl, changed, hasCommits] = await Promise.all([
    tryGit(folder, ['for-each-ref', `--format=${BRANCH_FORMAT}`, 'refs/heads', 'refs/remotes', STASH]),
    currentBranch(folder),
    originUrl(folder),
    changedTrackedFiles(folder).catch(() => []), // Whatever acts on the count asks again.
    hasHead(folder),
  ])
  const branches = parseBranches(listing)
  const locals = branches.filter(branch => !branch.remote).map(branch => branch.name)
  const base = await baseBranch(folder, locals)
  // Mostly nothing is stashed, and this is asked all the time.
  const leftEdits = current && listing.includes(`\0${STASH}\0`) && (await editsLeftOn(folder, current))
  return {
    git: true,
    repo: repoLabel(folder, remoteUrl),
    ...(remoteUrl && { remoteUrl }),
    ...(current && { current }),
    ...(base && { base }),
    branches,
    dirty: changed.length,
    hasCommits,
    ...(workBranch && {
      workBranch,
      work: await standingOf(folder, workBranch, base, locals.includes(workBranch)),
    }),
    canPr: isGitHub(remoteUrl) && (await ghReadyLately(folder)),
    ...(leftEdits && { leftEdits }),
  }
}

/**
 * It is listed together with the branches, so that finding no stash costs no further call of git.
 */
const STASH = 'refs/stash'

const standingOf = async (
  folder: string,
  branch: string,
  base: string | undefined,
  exists: boolean,
): Promise<NonNullable<RepoState['work']>> => {
  // Without the branch or a base there is nothing to compare, and git isn't asked for counts.
  const refs = exists && base ? await baseRefs(folder, base) : []
  // Three dots take what either side has alone, with the base on the left. If the base has 3
  // commits that the branch lacks, and the branch 2 of its own, git counts 3 and 2: behind 3,
  // ahead 2.
  const ranges = refs.map(ref => `${ref}...${localRef(branch)}`)
  const counts = ranges.length
    ? await tryGit(folder, ['rev-list', '--left-right', '--count', ...ranges, '--'])
    : ''
  const { ahead, behind } = parseAheadBehind(counts)
  // What joined the base's two versions is nothing to promote.
  const isJoined = ahead > 0 && (await hasOnlyMerges(folder, refs, localRef(branch)).catch(() => false))
  // A branch whose one extra commit is such a merge counts as 0 ahead, while behind stays as
  // counted. If the check fails, the count of ahead stays too.
  return { branch, exists, ahead: isJoined ? 0 : ahead, behind }
}
