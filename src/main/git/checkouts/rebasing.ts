/**
 * Putting a card's branch on top of its base. A rebase that doesn't go through is taken back. Where that isn't for a
 * conflict, the card's agent could do nothing about it, and it fails in git's words.
 */
import { rename } from 'node:fs/promises'
import { join } from 'node:path'
import { PRODUCT_NAME } from '../../../shared/app/brand'
import { unique } from '../../../shared/basics/lists'
import { messageOf } from '../../../shared/basics/messageOf'
import { newId } from '../../../shared/basics/newId'
import type { WorktreeRecord } from '../../../shared/chat/work'
import { baseName } from '../../../shared/landing/onGitHub'
import { entryAt } from '../../files/placeInFolder'
import { git, gitCommitting, gitEntries, tryGit, TWO_MINUTES } from '../git'
import { baseRef, literal, localRef } from '../names'
import { NEW_FILES } from '../ownFilesAside'
import { commitOf, forkPoint, isAncestor } from '../repository'
import { LandConflict } from './errors'
import { topOf } from './places'
import { followSent } from './sent'
import { droppedBase, markStart } from './start'
import { updateSubmodules } from './submodules'
import { commitAll, differingPaths, UNASKED } from './work'

/** The files that a rebase changed, or those in which it conflicted. */
export type Rebased = { readonly updated: readonly string[] } | { readonly conflict: readonly string[] }

/** Rebases finished work, which `commitAll` has just committed. */
export const rebaseOnBase = async (record: WorktreeRecord): Promise<void> => {
  const start = await neededStart(record)
  const failure =
    start && (await rebase(record, start).catch((error: unknown) => takeInBase(record, start, error)))
  if (failure) throw new LandConflict(failure.said, record.remote ? { onto: baseName(record) } : {})
}

/**
 * Has a branch merge its base, where git fails to rebase it. A rebase begins with the files as the base has them, and git
 * takes those for edited that are stored there with other line ends than .gitattributes asks for.
 */
const takeInBase = async (
  record: WorktreeRecord,
  start: string,
  error: unknown,
): Promise<Failed | undefined> => {
  const [top, base] = [topOf(record), baseRef(record)]
  // What was dropped from the base would come back with a merge.
  if (start !== base || !/^error: Your local changes .* would be overwritten/m.test(messageOf(error)))
    throw error
  try {
    await gitCommitting(top, [...UNASKED, 'merge', '-q', '--ff', '--no-edit', '--no-autostash', base])
  } catch (failure) {
    const files = await differingPaths(top, '--diff-filter=U')
    await tryGit(top, ['merge', '--abort'], TWO_MINUTES)
    if (!files.length) throw error
    return { said: messageOf(failure), files }
  }
  await updateSubmodules(top)
  await markStart(top, base)
  return undefined
}

/** Rebases work that is under way. What wasn't committed before isn't afterwards. */
export const rebaseNow = async (record: WorktreeRecord): Promise<Rebased> => {
  const start = await neededStart(record)
  if (!start) return { updated: [] }
  const top = topOf(record)
  // A rebase gives the commit another id and lets hooks reword it, but its author stays.
  const mark = `rebase-${newId()}@localhost`
  const isKept = await commitAll(record, KEPT, { hooks: false, author: `${PRODUCT_NAME} <${mark}>` })
  try {
    const before = (await git(top, ['rev-parse', 'HEAD'])).trim()
    const failure = await rebase(record, start)
    return failure ? { conflict: failure.files } : { updated: await differingPaths(top, before, 'HEAD') }
  } finally {
    const author = isKept && (await git(top, ['log', '-1', '--no-show-signature', '--format=%ae'])).trim()
    if (author === mark) await git(top, ['reset', '-q', 'HEAD~1'], TWO_MINUTES)
  }
}

const KEPT = 'Work in progress (kept through a rebase)'

/**
 * Where the commits that have to move begin; nothing for a branch that is on its base. An agent may have resolved a
 * conflict by merging, and a rebase would bring that back.
 */
const neededStart = async (record: WorktreeRecord): Promise<string | undefined> => {
  const [top, base] = [topOf(record), baseRef(record)]
  const dropped = await droppedBase(record)
  return dropped ?? ((await isAncestor(top, base, localRef(record.branch))) ? undefined : base)
}

const rebase = async (record: WorktreeRecord, start: string): Promise<Failed | undefined> => {
  const top = topOf(record)
  const base = baseRef(record)
  const before = await commitOf(top, 'HEAD')
  const joined = await joinedWithBase(top, start, base)
  const failure = await moveCommits(top, base, joined ?? start)
  // The card's agent is about to do the same.
  if (failure) await markStart(top, joined ?? (await forkPoint(top, start, localRef(record.branch))))
  else {
    await markStart(top, base)
    if (before) await followSent(top, before)
  }
  return failure
}

/**
 * A commit that stands for both a dropped one and what the branch took in of its base since then, as by an agent's merge. Git
 * rebases since one commit only, and would take along whatever lies behind the other.
 */
const joinedWithBase = async (top: string, start: string, base: string): Promise<string | undefined> => {
  if (start === base) return undefined // Nothing was dropped.
  const fork = await forkPoint(top, base, 'HEAD')
  if (await isAncestor(top, fork, start)) return undefined
  const args = ['commit-tree', `${start}^{tree}`, '-p', start, '-p', fork, '-m', 'Where the card begins']
  return (await gitCommitting(top, args)).trim()
}

type Failed = { readonly said: string; readonly files: readonly string[] }

/** Puts a checkout's commits since one of them on top of another; says why they don't go there. */
export const moveCommits = (top: string, onto: string, since: string): Promise<Failed | undefined> =>
  withDeletedAside(top, since, () => replay(top, onto, since))

/**
 * What the commits add and then take out again still lies there, and git would write over it or delete it on the way. So it
 * gives way meanwhile.
 */
const withDeletedAside = async <Result>(
  top: string,
  since: string,
  step: () => Promise<Result>,
): Promise<Result> => {
  const flags = ['--format=', '--name-only', '-z', '--no-renames', '--no-relative', '--diff-filter=D']
  const deleted = await gitEntries(top, ['log', ...flags, `${since}..HEAD`, '--'])
  const there = unique(deleted).filter(path => entryAt(join(top, path))?.isDirectory() === false)
  const tracked = there.length ? await gitEntries(top, ['ls-files', '-z', '--', ...there.map(literal)]) : []
  const places = there.filter(path => !tracked.includes(path)).map(path => join(top, path))
  const ending = `.${newId()}`
  try {
    for (const place of places) await rename(place, place + ending)
    return await step()
  } finally {
    for (const place of places) if (!entryAt(place)) await rename(place + ending, place)
  }
}

const replay = async (top: string, onto: string, since: string): Promise<Failed | undefined> => {
  try {
    // The person's settings could have it move their other branches along.
    const args = ['-c', 'rebase.updateRefs=false', 'rebase', '--onto', onto, since]
    await gitCommitting(top, args, TWO_MINUTES)
    await updateSubmodules(top)
    return undefined
  } catch (error) {
    const files = await differingPaths(top, '--diff-filter=U').catch(() => [])
    await tryGit(top, ['rebase', '--abort'], TWO_MINUTES)
    const said = messageOf(error)
    // Git may have resolved one as it was resolved before, and stops all the same.
    if (!files.length && !/^CONFLICT /m.test(said) && !said.includes(NEW_FILES)) throw error
    return { said, files }
  }
}
