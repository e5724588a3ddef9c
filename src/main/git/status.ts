/** What has changed in a working tree. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { sum } from '../../shared/basics/lists'
import type { ProjectEnv } from '../../shared/channels/agents'
import type { FileChange, GitStatus } from '../../shared/channels/git'
import { parseTrack } from '../../shared/git/branches'
import { CONFLICTS_FIRST } from '../../shared/git/conflicts'
import { git, tryGit } from './git'
import { countLines, linesByFile, numstat, parseShortstat, type LineCount } from './lineCounts'
import { ALL_BUT_APP_DATA } from './names'
import { currentBranch, hasHead, isRepo, placeInRepo } from './repository'

/** One file as git's status lists it. */
type StatusEntry = {
  /** The letters for the index and for the working tree; a blank is no change, and "?" an untracked file. */
  readonly index: string
  readonly tree: string
  /** From the repository's top. A repository within this one is listed as "folder/". */
  readonly path: string
  /** Where a renamed or copied file was before. */
  readonly from?: string
}

export const isUntracked = ({ index }: StatusEntry): boolean => index === '?'

/** A new file of which git knows only the name ("add --intent-to-add"). It may be taken for a renamed one. */
export const isAnnounced = ({ index, tree }: StatusEntry): boolean => index === ' ' && /[ACR]/.test(tree)

export const isUnmerged = ({ index, tree }: StatusEntry): boolean => /U|AA|DD/.test(index + tree)

export const isStaged = (entry: StatusEntry): boolean =>
  entry.index !== ' ' && !isUntracked(entry) && !isUnmerged(entry)

/** Every changed file, those of new folders one by one, or only those that `paths` match. It fails when git does. */
export const statusEntries = async (
  folder: string,
  { untracked = true, paths = [] }: { readonly untracked?: boolean; readonly paths?: readonly string[] } = {},
): Promise<readonly StatusEntry[]> =>
  parseEntries(
    await git(folder, ['status', '--porcelain=v1', '-z', untracked ? '-uall' : '-uno', '--', ...paths]),
  )

/** What has changed. It fails during a conflict, whose marks would go into the history with everything else. */
export const trackedWithoutConflict = async (folder: string): Promise<readonly StatusEntry[]> => {
  const entries = await statusEntries(folder, { untracked: false })
  if (entries.some(isUnmerged)) throw new Error(CONFLICTS_FIRST)
  return entries
}

/** The tracked files with changes in a project's repository, the project's data folder aside. */
export const changedTrackedFiles = async (folder: string): Promise<readonly string[]> =>
  (await statusEntries(folder, { untracked: false, paths: ALL_BUT_APP_DATA })).map(entry => entry.path)

/** Those of some paths that are there and that git ignores. They are given from the repository's top. */
export const ignoredAmong = async (top: string, paths: readonly string[]): Promise<readonly string[]> => {
  const input = paths.filter(path => existsSync(join(top, path))).join('\0')
  if (!input) return []
  return (await tryGit(top, ['check-ignore', '-z', '--stdin'], { input })).split('\0').filter(Boolean)
}

const NO_REPOSITORY: GitStatus = {
  repo: false,
  below: '',
  ahead: 0,
  behind: 0,
  staged: [],
  changes: [],
  hasCommits: false,
}

/** What the changes pane shows. */
export const gitStatus = async (folder: string): Promise<GitStatus> => {
  const place = await placeInRepo(folder)
  if (!place) return NO_REPOSITORY
  const { top, below } = place
  const out = await git(top, ['status', '--porcelain=v1', '-b', '-z', '-uall'])
  const headerEnd = out.indexOf('\0')
  const entries = parseEntries(out.slice(headerEnd + 1))
  // Git is started only for lines that there are: the pane asks every few seconds, and mostly nothing has changed.
  const linesOf = (
    isChanged: (entry: StatusEntry) => boolean,
    ...args: readonly string[]
  ): Promise<string> =>
    entries.some(isChanged) ? countedDiff(top, ...args, '--numstat', '-z') : Promise.resolve('')
  const [unstagedLines, stagedLines, newLines, hasCommits] = await Promise.all([
    linesOf(entry => entry.tree !== ' ' && !isUntracked(entry)).then(numstat),
    linesOf(isStaged, '--cached').then(numstat),
    linesByFile(
      top,
      entries.filter(isUntracked).map(entry => entry.path),
    ),
    hasHead(top),
  ])
  const unstaged = (entry: StatusEntry): FileChange => {
    const { path } = entry
    if (isUntracked(entry)) return { path, status: 'U', insertions: newLines.get(path) ?? 0, deletions: 0 }
    if (isUnmerged(entry)) return { path, status: 'C', insertions: 0, deletions: 0 }
    const status = isAnnounced(entry) ? 'U' : entry.tree === 'D' ? 'D' : 'M'
    return { path, status, ...counted(unstagedLines.get(path)) }
  }
  return {
    repo: true,
    below,
    ...parseHeader(out.slice(0, headerEnd)),
    staged: entries.filter(isStaged).map(({ index, path, from }) => ({
      path,
      ...(from && /[RC]/.test(index) && { from }),
      status: changeLetter(index),
      ...counted(stagedLines.get(path)),
    })),
    changes: entries.filter(entry => entry.tree !== ' ').map(unstaged),
    hasCommits,
  }
}

/** What the project's overview shows. */
export const projectEnv = async (folder: string): Promise<ProjectEnv> => {
  if (!(await isRepo(folder))) return { folder, git: null }
  const [branch, tracked, others, subject] = await Promise.all([
    currentBranch(folder),
    trackedChanges(folder),
    tryGit(folder, ['ls-files', '-z', '--others', '--exclude-standard']),
    tryGit(folder, ['log', '-1', '--no-show-signature', '--format=%s']),
  ])
  const untracked = others.split('\0').filter(Boolean)
  return {
    folder,
    git: {
      branch: branch ?? 'detached',
      changedFiles: tracked.files + untracked.length,
      untracked: untracked.length,
      insertions: tracked.insertions + (await countLines(folder, untracked)),
      deletions: tracked.deletions,
      ...(subject.trim() && { lastCommit: subject.trim() }),
    },
  }
}

const trackedChanges = async (folder: string) => {
  const status = await tryGit(folder, ['status', '--porcelain', '--untracked-files=no'])
  const files = status.split('\n').filter(Boolean).length
  const diffs = files
    ? await Promise.all([countedDiff(folder, '--shortstat'), countedDiff(folder, '--cached', '--shortstat')])
    : []
  const counts = diffs.map(parseShortstat)
  return {
    files,
    insertions: sum(counts.map(({ insertions }) => insertions)),
    deletions: sum(counts.map(({ deletions }) => deletions)),
  }
}

/** Git's letter for a change, as one of the four that the window knows. */
export const changeLetter = (letter: string): FileChange['status'] =>
  letter === 'R' || letter === 'A' || letter === 'D' ? letter : 'M'

export const counted = (count?: LineCount): Pick<FileChange, 'insertions' | 'deletions' | 'binary'> =>
  count
    ? { insertions: count.ins, deletions: count.del, binary: count.binary }
    : { insertions: 0, deletions: 0 }

/** Unlike a status, a diff locks the index to freshen it even when it is told to take no optional locks. */
const countedDiff = (folder: string, ...args: readonly string[]): Promise<string> =>
  tryGit(folder, ['-c', 'diff.autoRefreshIndex=false', 'diff', ...args])

const parseHeader = (header: string): Pick<GitStatus, 'branch' | 'upstream' | 'ahead' | 'behind'> => {
  const [, branch = 'HEAD', upstream, track = ''] =
    /^## (?:No commits yet on )?(\S+?)(?:\.\.\.(\S+))?(?: (\[.*\]))?(?: \(no branch\))?$/.exec(header) ?? []
  // One that was deleted there can be published again.
  return { branch, ...(upstream && track !== '[gone]' && { upstream }), ...parseTrack(track) }
}

const parseEntries = (out: string): readonly StatusEntry[] => {
  const entries: StatusEntry[] = []
  const pieces = out.split('\0').values()
  for (const piece of pieces) {
    if (!piece) continue
    const from = /[RC]/.test(piece.slice(0, 2)) ? pieces.next().value : undefined
    entries.push({
      index: piece.charAt(0),
      tree: piece.charAt(1),
      path: piece.slice(3),
      ...(from && { from }),
    })
  }
  return entries
}
