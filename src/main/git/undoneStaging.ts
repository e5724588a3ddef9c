/**
 * Taking out of git's index what an undo has taken back on disk: somebody may have staged it, and the next commit would
 * bring it after all. What the person had staged before is staged again.
 */
import { readFileSync } from 'node:fs'
import { dirname, relative } from 'node:path'
import { unique } from '../../shared/basics/lists'
import type { TurnChanges } from '../../shared/chat/work'
import { worktreesFolder } from '../files/dataDir'
import { stagedOf } from '../files/gitIndex'
import { repositoryOf } from '../files/gitSettings'
import { isWithin } from '../files/isWithin'
import { errorCode } from '../files/replaceFile'
import { gitUnstage } from './changes'
import { lockIndex, lockWorktree } from './checkouts/lock'
import { contentIds } from './contentIds'
import { git, gitAgrees, gitEntries } from './git'
import { hasHead } from './repository'
import { everHeld } from './thrownAway'
import { underWayIn } from './underWay'

type FileBefore = {
  readonly path: string
  /** The top of its checkout, and its path from there. */
  readonly top: string
  readonly name: string
  /** The names that git has for its content. */
  readonly ids: readonly string[]
  /** What was staged of it before the turn, where that is known. */
  readonly staged?: string | undefined
}

/** What lies on disk before an undo. It starts no git, so that nothing comes between this and the undo. */
export const onDisk = (files: TurnChanges['files']): readonly FileBefore[] =>
  files.flatMap(({ path, staged }) => {
    const top = repositoryOf(dirname(path))?.top
    if (top === undefined) return []
    return { path, top, name: relative(top, path).replaceAll('\\', '/'), ids: idsAt(path), staged }
  })

/**
 * Has what is staged of the files that an undo has put back be as it was before the turn. Where that isn't known, those are
 * unstaged that were staged just as they lay on disk before the undo.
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
  const files = before.map(file => ({
    ...file,
    now: file.staged === undefined ? undefined : stagedOf(file.path),
  }))
  const listed = files.some(({ now }) => now === undefined) ? await stagedIds(top) : undefined
  const changed = files.filter(({ path, name, staged, now }) => {
    const id = now === undefined ? listed?.get(name) : idOf(now)
    return id !== undefined && (now === undefined || now !== staged) && !idsAt(path).includes(id)
  })
  const known = changed.filter(({ staged, now }) => now !== undefined && staged).map(({ name }) => name)
  // What was in a commit wasn't only staged, and there may be new commits since.
  const committed = known.length && (await hasHead(top)) ? await everHeld(top, known, ['HEAD']) : undefined
  const undone: string[] = []
  const again: string[] = []
  for (const { name, ids, staged = '', now } of changed) {
    const isOnlyStaged = known.includes(name) && !committed?.has(idOf(staged))
    if (isOnlyStaged && (await gitAgrees(top, ['cat-file', '-e', idOf(staged)])))
      again.push(`${staged} 0\t${name}\0`)
    else if (now !== undefined || ids.includes(listed?.get(name) ?? '')) undone.push(name)
  }
  await gitUnstage(top, undone)
  if (again.length) await git(top, ['update-index', '-z', '--index-info'], { input: again.join('') })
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

/** The name of the content in what `stagedOf` tells. */
const idOf = (staged: string): string => staged.split(' ')[1] ?? NO_FILE.join()

const idsAt = (path: string): readonly string[] => {
  try {
    return contentIds(readFileSync(path))
  } catch (error) {
    // What can't be read isn't compared.
    return errorCode(error) === 'ENOENT' ? NO_FILE : []
  }
}
