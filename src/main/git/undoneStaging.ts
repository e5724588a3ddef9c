/**
 * Taking out of git's index what an undo has taken back on disk: somebody may have staged it, and the next commit would
 * bring it after all.
 */
import { existsSync } from 'node:fs'
import { dirname, relative } from 'node:path'
import { unique } from '../../shared/basics/lists'
import type { StagedFile, TurnChanges } from '../../shared/chat/work'
import { worktreesFolder } from '../files/dataDir'
import { NOTHING_STAGED } from '../files/gitIndex'
import { repositoryOf } from '../files/gitSettings'
import { isWithin } from '../files/isWithin'
import { lockIndex, lockWorktree } from './checkouts/lock'
import { PLAIN_DIFF } from './fileDiff'
import { git, gitEntries } from './git'
import { literal } from './names'
import { underWayIn } from './underWay'

type FileBefore = {
  readonly path: string
  /** The top of its checkout, and its path from there. */
  readonly top: string
  readonly name: string
  /** Whether it was on disk. */
  readonly isThere: boolean
  /** What was staged of it before the turn, where that is known. */
  readonly staged?: StagedFile | undefined
}

/** A file of which the next commit would change something, with what git has of it in the last one and staged. */
type Change = FileBefore & { readonly committed: string; readonly now: string }

/** What there is before an undo. It starts no git, so that nothing comes between this and the undo. */
export const onDisk = (files: TurnChanges['files']): readonly FileBefore[] =>
  files.flatMap(({ path, staged }) => {
    const top = repositoryOf(dirname(path))?.top
    if (top === undefined) return []
    return { path, top, name: relative(top, path).replaceAll('\\', '/'), isThere: existsSync(path), staged }
  })

/**
 * Has the next commit bring nothing that an undo has taken back. A file stays staged as it is if all of that is still on
 * disk, or was staged before the turn. Otherwise it is staged again as it was then, or not at all if it was committed since.
 */
export const unstageUndone = async (before: readonly FileBefore[]): Promise<void> => {
  for (const top of unique(before.map(file => file.top))) {
    const files = before.filter(file => file.top === top)
    const unstage = (): Promise<void> => lockIndex(top, () => unstageIn(top, files))
    // The landing of a card commits in its checkout under that one's own lock.
    await (isWithin(worktreesFolder(), top) ? lockWorktree(top, unstage) : unstage())
  }
}

const unstageIn = async (top: string, before: readonly FileBefore[]): Promise<void> => {
  // Amid a merge, a file that is taken out no longer counts as one in conflict, and the other side's changes would be lost.
  if (underWayIn(top)) return
  const changes = (await stagedChanges(top, before)).filter(({ now, staged }) => now !== staged?.entry)
  if (!changes.length) return
  // What can't be compared may hold what was undone.
  const undone = await notOnDisk(top, changes).catch(() => changes)
  if (!undone.length) return
  const again = await stagedAgain(top, undone)
  const entries = undone.map(
    ({ name, committed, staged }, at) => `${(again[at] && staged?.entry) || committed}\t${name}\0`,
  )
  await git(top, ['update-index', '-z', '--index-info'], { input: entries.join('') })
}

/** Those files that are staged otherwise than in the last commit, but for conflicts. */
const stagedChanges = async (top: string, files: readonly FileBefore[]): Promise<readonly Change[]> => {
  const listed = await gitEntries(top, ['diff', '--cached', '--raw', '--no-abbrev', '--no-renames', '-z'])
  const byName = new Map(files.map(file => [file.name, file]))
  // Each is two entries: ":100644 100644 <id in the commit> <id staged> M", and then the path.
  return listed.flatMap((entry, at) => {
    const [, from, to, fromId, toId] = /^:(\d+) (\d+) (\w+) (\w+) [ADMT]$/.exec(entry) ?? []
    const file = from && byName.get(listed[at + 1] ?? '')
    return file ? [{ ...file, committed: `${from} ${fromId}`, now: `${to} ${toId}` }] : []
  })
}

/** Those of which something is staged that the disk hasn't, or not any more. */
const notOnDisk = async (top: string, changes: readonly Change[]): Promise<readonly Change[]> => {
  const [staged, later] = await Promise.all([
    changedLines(top, changes, ['--cached', '-R']),
    changedLines(top, changes, []),
  ])
  return changes.filter(({ name, now, isThere }) => {
    // Whoever takes a file out of git alone means to keep it on disk.
    if (now.startsWith('0')) return !isThere
    const isChanged = (own: Lines): boolean =>
      later.get(name)?.some(other => own.from <= other.to && other.from <= own.to) === true
    return staged.get(name)?.some(isChanged) !== false
  })
}

type Lines = { readonly from: number; readonly to: number }

/** By file, which of its staged lines differ from another side. */
const changedLines = async (
  top: string,
  changes: readonly Change[],
  side: readonly string[],
): Promise<ReadonlyMap<string, readonly Lines[]>> => {
  const form = ['-U0', '--inter-hunk-context=0', '--no-renames', '--no-textconv']
  const paths = changes.map(({ name }) => literal(name))
  const diff = await git(top, ['-c', 'core.quotePath=false', ...PLAIN_DIFF, ...form, ...side, '--', ...paths])
  return new Map(
    diff
      .split(/^diff --git /m)
      .slice(1)
      .map(text => {
        // "a/menu.md b/menu.md"
        const names = text.slice(0, text.indexOf('\n'))
        const hunks = Array.from(text.matchAll(/^@@ -(\d+)(?:,(\d+))? /gm), ([, line, count = 1]) => {
          const from = Number(line) - (Number(count) ? 1 : 0)
          return { from, to: from + Number(count) }
        })
        // A photo has no lines.
        return [names.slice(2, (names.length - 1) / 2), hunks.length ? hunks : [{ from: 0, to: Infinity }]]
      }),
  )
}

/**
 * Whether each can be staged again as it was before the turn: git still has that, and the last commit has the same of the
 * file as then. Otherwise the next one would take back what was committed since.
 */
const stagedAgain = async (top: string, changes: readonly Change[]): Promise<readonly boolean[]> => {
  const asked = changes.flatMap(({ name, staged }) => [
    // A line end would make two questions of it.
    `${staged?.head ?? NO_ID}:${name.replaceAll('\n', '?')}`,
    idOf(staged?.entry),
  ])
  const answers = await git(top, ['cat-file', '--batch-check=%(objectname)'], { input: asked.join('\n') })
  const ids = answers.split('\n').map(answer => (answer.endsWith(' missing') ? NO_ID : answer))
  return changes.map(
    ({ committed, staged }, at) => ids[2 * at] === idOf(committed) && ids[2 * at + 1] === idOf(staged?.entry),
  )
}

/** The name of the content in what git has of a file. */
const idOf = (entry = NOTHING_STAGED): string => entry.slice(entry.indexOf(' ') + 1)

const NO_ID = idOf()
