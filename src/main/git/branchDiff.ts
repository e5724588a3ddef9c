/**
 * What a branch adds on top of a base. Without a head it is the checked-out one, of which only committed work counts. A
 * card's branch has what its agent hasn't committed yet, too.
 */
import type { BranchCommit, BranchDiff } from '../../shared/channels/branches'
import type { FileChange } from '../../shared/channels/git'
import { checkoutOn } from './checkouts/places'
import { isEnvFile } from './checkouts/setup'
import { gitDiff, PLAIN_DIFF } from './fileDiff'
import { git, tryGit } from './git'
import { linesByFile, numstat } from './lineCounts'
import { literal, originRef } from './names'
import { comparedRefs, forkPoint, pathFromRoot, root } from './repository'
import { changeLetter, counted, isUntracked, statusEntries } from './status'

export const branchDiff = async (folder: string, base: string, head?: string): Promise<BranchDiff> => {
  const top = await root(folder)
  const { from, to } = await comparedRefs(top, base, head)
  const [commits, files] = await Promise.all([
    commitsBetween(top, from, to),
    checkoutOn(top, head)
      .then(checkout => (checkout === undefined ? undefined : filesAtWork(folder, checkout, from)))
      .then(files => files ?? changedFiles(top, `${from}...${to}`)),
  ])
  return { base: from === originRef(base) ? `origin/${base}` : base, files, commits }
}

export const branchFileDiff = async (
  folder: string,
  base: string,
  file: string,
  head?: string,
): Promise<string> => {
  const top = await root(folder)
  const { from, to } = await comparedRefs(top, base, head)
  const checkout = await checkoutOn(top, head)
  if (!checkout) return tryGit(top, [...PLAIN_DIFF, `${from}...${to}`, '--', literal(file)])
  const fork = await forkPoint(checkout, from, 'HEAD')
  const diff = await tryGit(checkout, [...AS_IT_IS, ...PLAIN_DIFF, fork, '--', literal(file)])
  return diff || gitDiff(checkout, file, false)
}

/** Unlike a status, a diff locks the index to freshen it even when it is told to take no optional locks. */
const AS_IT_IS = ['-c', 'diff.autoRefreshIndex=false']

const changedFiles = async (top: string, what: string): Promise<readonly FileChange[]> => {
  const [lines, names] = await Promise.all([
    tryGit(top, [...AS_IT_IS, 'diff', '--numstat', '-z', what, '--']).then(numstat),
    tryGit(top, [...AS_IT_IS, 'diff', '--name-status', '-z', what, '--']),
  ])
  return parseNames(names).map(file => ({ ...file, ...counted(lines.get(file.path)) }))
}

/** All that a card has changed in its checkout; nothing when that is committed. */
const filesAtWork = async (
  folder: string,
  checkout: string,
  from: string,
): Promise<readonly FileChange[] | undefined> => {
  const [entries, below] = await Promise.all([statusEntries(checkout).catch(() => []), pathFromRoot(folder)])
  if (!entries.length) return undefined
  const edited = new Set(entries.map(({ path }) => path))
  const added = entries
    .filter(isUntracked)
    .map(({ path }) => path)
    // The card's commits leave them out.
    .filter(path => !(path.startsWith(below) && isEnvFile(path.slice(below.length))))
  const [tracked, lines] = await Promise.all([
    forkPoint(checkout, from, 'HEAD').then(fork => changedFiles(checkout, fork)),
    linesByFile(checkout, added),
  ])
  return [
    // Git names files here that were only written anew.
    ...tracked.filter(
      ({ path, status, insertions, deletions, binary }) =>
        status !== 'M' || insertions + deletions > 0 || binary || edited.has(path),
    ),
    ...added.map(path => ({ path, status: 'A', insertions: lines.get(path) ?? 0, deletions: 0 }) as const),
  ].toSorted((one, other) => (one.path < other.path ? -1 : 1))
}

/** The commits of one ref that another lacks, newest first. */
export const commitsBetween = async (
  folder: string,
  from: string | readonly string[],
  to: string,
): Promise<readonly BranchCommit[]> => {
  const format = '--format=%h%x00%s%x00%an%x00%ar'
  const lines = (
    await tryGit(folder, ['log', '--no-show-signature', format, to, '--not', ...[from].flat(), '--'])
  ).split('\n')
  return lines.filter(Boolean).map(line => {
    const [hash = '', subject = '', author = '', when = ''] = line.split('\0')
    return { hash, subject, author, when }
  })
}

/** Whether all that a ref adds to others is merges of those, in which nobody resolved or wrote anything. */
export const hasOnlyMerges = async (
  folder: string,
  refs: readonly string[],
  head: string,
): Promise<boolean> => {
  const own = [head, '--not', ...refs, '--']
  if (await git(folder, ['rev-list', '--no-merges', '--max-count=1', ...own])) return false
  const written = ['log', '--merges', '--cc', '--format=', '--no-show-signature', '--no-ext-diff']
  return !(await git(folder, [...written, ...own])).trim()
}

const parseNames = (out: string): readonly Pick<FileChange, 'path' | 'from' | 'status'>[] =>
  Array.from(
    out.matchAll(/(?:([RC])\d*\0([^\0]+)|([A-Z])\d*)\0([^\0]+)\0/g),
    ([, moved, from, letter, path = '']) => ({
      path,
      ...(from && { from }),
      status: changeLetter(moved ?? letter ?? ''),
    }),
  )
