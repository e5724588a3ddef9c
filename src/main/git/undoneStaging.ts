/**
 * Taking out of git's index what an undo has taken back on disk: somebody may have staged it, and the next commit would
 * bring it after all.
 */
import { readFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { worktreesFolder } from '../files/dataDir'
import { repositoryOf } from '../files/gitSettings'
import { isWithin } from '../files/isWithin'
import { errorCode } from '../files/replaceFile'
import { gitUnstage } from './changes'
import { lockIndex, lockWorktree } from './checkouts/lock'
import { contentIds } from './contentIds'
import { gitEntries } from './git'
import { underWayIn } from './underWay'

/** By the top of each checkout: its files by their paths from there, each with the names that git has for its content. */
export type OnDisk = ReadonlyMap<string, ReadonlyMap<string, readonly string[]>>

/** What lies on disk before an undo. It starts no git, so that nothing comes between this and the undo. */
export const onDisk = (paths: readonly string[]): OnDisk => {
  const found = new Map<string, Map<string, readonly string[]>>()
  for (const path of paths) {
    const top = repositoryOf(dirname(path))?.top
    if (top === undefined) continue
    const files = found.get(top) ?? new Map<string, readonly string[]>()
    found.set(top, files.set(relative(top, path).replaceAll('\\', '/'), idsAt(path)))
  }
  return found
}

/** Unstages the files that were staged just as they lay on disk before an undo, and lie there otherwise now. */
export const unstageUndone = async (before: OnDisk): Promise<void> => {
  for (const [top, files] of before) {
    const unstage = (): Promise<void> => lockIndex(top, () => unstageIn(top, files))
    // The landing of a card commits in its checkout under that one's own lock.
    await (isWithin(worktreesFolder(), top) ? lockWorktree(top, unstage) : unstage())
  }
}

const unstageIn = async (top: string, before: ReadonlyMap<string, readonly string[]>): Promise<void> => {
  const staged = await stagedIds(top)
  const undone = [...before].flatMap(([path, ids]) => {
    const id = staged.get(path)
    return id !== undefined && ids.includes(id) && !idsAt(join(top, path)).includes(id) ? path : []
  })
  // Amid a merge, a file that is taken out no longer counts as one in conflict, and the other side's changes would be lost.
  if (undone.length && !underWayIn(top)) await gitUnstage(top, undone)
}

/** What is staged of each file that differs from the last commit. */
const stagedIds = async (top: string): Promise<ReadonlyMap<string, string>> => {
  const entries = await gitEntries(top, [
    'diff',
    '--cached',
    '--raw',
    '--no-abbrev',
    '--no-renames',
    '--no-relative',
    '-z',
  ])
  // Each is two entries: ":100644 100644 <id before> <id staged> M", and then the path.
  return new Map(
    entries.flatMap((entry, at) => {
      const id = /^:\d+ \d+ \w+ (\w+) [AMD]$/.exec(entry)?.[1]
      const path = entries[at + 1]
      return id && path ? [[path, id] as const] : []
    }),
  )
}

/** Git has zeros for a file that isn't there. */
const NO_FILE = ['0'.repeat(40)]

const idsAt = (path: string): readonly string[] => {
  try {
    return contentIds(readFileSync(path))
  } catch (error) {
    // What can't be read isn't compared.
    return errorCode(error) === 'ENOENT' ? NO_FILE : []
  }
}
