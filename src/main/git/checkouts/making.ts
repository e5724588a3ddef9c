/** Giving a card its checkout. */
import { existsSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { freeId } from '../../../shared/basics/words'
import type { WorktreeRecord } from '../../../shared/chat/work'
import { commandsEnded } from '../../runtimes/commandGroups'
import { ensureWorkBranch } from '../branches'
import { tryGit } from '../git'
import { baseRef, plainName } from '../names'
import { currentBranch, hasBranch, pathFromRoot } from '../repository'
import { addCheckout } from './adding'
import {
  BRANCH_PREFIX,
  checkoutName,
  checkoutsFolder,
  checkoutsIn,
  gitDirOf,
  isIntact,
  markOwner,
  markReady,
  placeIn,
  topOf,
} from './places'
import { forgetGoneCheckouts, removeWorktree } from './removing'
import { setUpCheckout } from './setup'
import { markStart } from './start'
import { relinkSubmodules } from './submodules'

type NewCheckout = {
  readonly projectName: string
  readonly card: { readonly id: string; readonly title: string }
  /** The project's set-up command. */
  readonly command: string
  readonly workBranch?: string | undefined
  /** The remote whose copy of that the work is to be offered to. */
  readonly remote?: string | undefined
  /** The one that has the card's work, where that is known. */
  readonly branch?: string | undefined
}

/** Makes a card's checkout, or finds the one it has. A branch of its name that outlived a checkout is taken up again. */
export const createWorktree = async (
  folder: string,
  { projectName, card, command, workBranch, branch, remote }: NewCheckout,
): Promise<WorktreeRecord> => {
  if (workBranch) await ensureWorkBranch(folder, workBranch)
  const base = workBranch || (await currentBranch(folder))
  if (!base) throw new Error('Check out a branch first; the project is on a detached HEAD.')
  if (!(await hasBranch(folder, base))) throw new Error(`There is no commit on ${base} yet.`)
  const name = checkoutName(card)
  const wanted = join(checkoutsFolder(projectName), name)
  return openCheckout(folder, wanted, { branch: branch ?? BRANCH_PREFIX + name, base, remote }, command)
}

/** Gives a record a checkout again, on its branch: its folder was deleted, or the project has moved. */
export const restoreWorktree = async (
  folder: string,
  record: WorktreeRecord,
  command: string,
): Promise<WorktreeRecord> => {
  const top = topOf(record)
  if (existsSync(top) && !gitDirOf(top)) await repair(folder, top)
  if (isIntact(record)) return record
  const made = await openCheckout(folder, top, record, command)
  // A session belongs to the folder that it ran in.
  return {
    ...record,
    top: undefined,
    ...made,
    ...(made.path === record.path && { sessions: record.sessions }),
  }
}

/** Links a checkout with its repository again. */
const repair = async (folder: string, top: string): Promise<void> => {
  await tryGit(folder, ['worktree', 'repair', top])
  if (gitDirOf(top)) await relinkSubmodules(top)
}

const openCheckout = async (
  folder: string,
  wanted: string,
  { branch, base, remote }: Pick<WorktreeRecord, 'branch' | 'base' | 'remote'>,
  command: string,
): Promise<WorktreeRecord> => {
  const home = dirname(wanted)
  await mkdir(home, { recursive: true })
  await forgetGoneCheckouts(folder, branch)
  const [listed, prefix] = await Promise.all([checkoutsIn(folder, home), pathFromRoot(folder)])
  const live = listed.find(each => each.branch === branch) ?? listed.find(({ top }) => top === wanted)
  if (live) {
    const place = placeIn(live.top, prefix)
    // The project has moved. What was removed halfway has no link any more, and would pass for deleted files.
    if (existsSync(join(live.top, '.git')) && !gitDirOf(live.top)) await repair(folder, live.top)
    if (isIntact(place)) return { ...place, branch, base, remote, sessions: {}, setup: '' }
    await removeWorktree(folder, { ...place, branch }, false)
  }

  // Another clone of the project has the same name and the same cards, and its checkouts aren't leftovers.
  const name = freeId(basename(wanted), each => existsSync(join(home, each, '.git')))
  const top = join(home, name)
  await rm(top, { recursive: true, force: true })
  const isNew = !(await hasBranch(folder, branch))
  const what = isNew ? ['--no-track', '-b', branch, top, baseRef({ base, remote })] : [top, plainName(branch)]
  await addCheckout(folder, top, what)
  if (isNew) await markStart(top, 'HEAD')
  markOwner(top, folder)
  const place = placeIn(top, prefix)
  // The branch may not have the project's folder yet.
  await mkdir(place.path, { recursive: true })
  markReady(top, false)
  try {
    const setup = await setUpCheckout(folder, place, command)
    return { ...place, branch, base, remote, sessions: {}, setup }
  } finally {
    // One whose set-up a quit or a kill has cut off is made anew.
    if (!commandsEnded()) markReady(top, true)
  }
}
