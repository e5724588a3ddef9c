/** Where cards' checkouts lie, what they are called, and which of a repository's checkouts are a project's own. */
import { existsSync, readdirSync, readFileSync, realpathSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { basename, dirname, join, normalize, relative, resolve, sep } from 'node:path'
import { PRODUCT_ID } from '../../../shared/app/brand'
import { slug } from '../../../shared/basics/words'
import type { WorktreeRecord } from '../../../shared/chat/work'
import { worktreesFolder } from '../../files/dataDir'
import { repositoryOf } from '../../files/gitSettings'
import { isWithin } from '../../files/isWithin'
import { tryGit } from '../git'
import { isOnlyCheckout } from '../plainHead'
import { pathFromRoot } from '../repository'

export type Place = Pick<WorktreeRecord, 'path' | 'top'>

/** A checkout as git knows it, which is without its base. */
export type Checkout = Place & Pick<WorktreeRecord, 'branch'>

export const BRANCH_PREFIX = `${PRODUCT_ID}/`

/** The folder that holds a project's checkouts. */
export const checkoutsFolder = (projectName: string): string =>
  join(worktreesFolder(), shortSlug(projectName))

/** What a card's folder is called, and its branch after the prefix: "fix-login-page-3f9a2c". */
export const checkoutName = ({ id, title }: { readonly id: string; readonly title: string }): string =>
  shortSlug(title) + idEnding(id)

/** How the names of a card's branches end. An id comes from a file that anyone may have written. */
export const idEnding = (id: string): string => `-${id.replaceAll(/[^a-z\d]/gi, '').slice(0, 6)}`

/** A name for another branch of the same card. */
export const anotherName = (branch: string, id: string): string => {
  const ending = idEnding(id)
  const start = branch.endsWith(ending) ? branch.slice(0, -ending.length) : branch
  return `${start}-${Date.now().toString(36)}${ending}`
}

const shortSlug = (text: string): string => slug(text).slice(0, 40) || 'card'

export const topOf = ({ top, path }: Place): string => top ?? path

/** The place of a project within a checkout, given its way down from the repository's top. */
export const placeIn = (top: string, prefix: string): Place =>
  prefix ? { path: resolve(top, prefix), top } : { path: top }

/** That way again, as git writes it: "apps/shop/". */
export const prefixOf = (place: Place): string =>
  place.top ? `${relative(place.top, place.path).replaceAll(sep, '/')}/` : ''

/** Where git keeps what belongs to one checkout. Without that the folder is none, whatever else it holds. */
export const gitDirOf = (top: string): string | undefined => {
  const named = /^gitdir: (.+)/.exec(textOf(join(top, '.git')))?.[1]
  const gitDir = named && resolve(top, named)
  return gitDir && existsSync(gitDir) ? gitDir : undefined
}

/** Whether a checkout is there, and its making wasn't cut off. */
export const isIntact = (place: Place): boolean => gitDirOf(topOf(place)) !== undefined && !isHalfMade(place)

/** Whether a checkout's making was cut off. Nobody has worked in it yet. */
export const isHalfMade = (place: Place): boolean => {
  const gitDir = gitDirOf(topOf(place))
  return gitDir !== undefined && textOf(join(gitDir, 'locked')).trim() === BEING_MADE
}

/** Marks a checkout as still being made, as git itself does, or as ready. */
export const markReady = (top: string, isReady: boolean): void => {
  const gitDir = gitDirOf(top)
  if (!gitDir) return
  if (!isReady) return writeFileSync(join(gitDir, 'locked'), BEING_MADE)
  writeFileSync(join(gitDir, READY_FILE), '')
  rmSync(join(gitDir, 'locked'), { force: true })
}

/** When work in a checkout could begin; 0 where that isn't known. */
export const readySince = (place: Place): number => {
  const gitDir = gitDirOf(topOf(place))
  return (gitDir && statSync(join(gitDir, READY_FILE), { throwIfNoEntry: false })?.mtimeMs) || 0
}

/** Its time says since when a checkout has been ready. */
const READY_FILE = `${PRODUCT_ID}-ready`

const BEING_MADE = 'initializing'

/** A project's own checkouts that are on a card's branch. */
export const listWorktrees = async (folder: string, projectName: string): Promise<readonly Checkout[]> => {
  const listed = await checkoutsIn(folder, checkoutsFolder(projectName))
  const prefix = listed.length ? await pathFromRoot(folder) : ''
  return listed.flatMap(({ top, branch }) =>
    branch?.startsWith(BRANCH_PREFIX) ? { ...placeIn(top, prefix), branch } : [],
  )
}

type Listed = { readonly top: string; readonly branch?: string | undefined }

/** The checkouts that git lists directly within `home`, but for those of another project. */
export const checkoutsIn = async (folder: string, home: string): Promise<readonly Listed[]> =>
  (await listedWithin(folder, home)).flatMap(({ top, branch }) =>
    dirname(top) === realpathSync.native(home) && !isAnothers(top, folder)
      ? { top: join(home, basename(top)), branch }
      : [],
  )

/** The top of the checkout in which a card's branch is checked out. */
export const checkoutOn = async (folder: string, branch = ''): Promise<string | undefined> =>
  branch.startsWith(BRANCH_PREFIX)
    ? (await listedWithin(folder, worktreesFolder())).find(each => each.branch === branch)?.top
    : undefined

/**
 * The app's own checkouts that git lists, and whose folders have gone. One of `branch`, which is a card's, counts wherever
 * it was: in a project that was copied from another computer, git still lists those from there.
 */
export const goneCheckouts = async (folder: string, branch: string): Promise<readonly string[]> => {
  if (isOnlyCheckout(folder)) return []
  const home = worktreesFolder()
  const isOwn = (top: string): boolean => existsSync(home) && isWithin(realpathSync.native(home), top)
  return (await listedCheckouts(folder))
    .filter(({ top, branch: its }) => !existsSync(top) && (its === branch || isOwn(top)))
    .map(({ top }) => top)
}

/**
 * Where a repository that was copied with all its files still notes that a card's branch is checked out, though that
 * checkout is the original's.
 */
export const copiedNotes = (folder: string, branch: string): readonly string[] => {
  const shared = repositoryOf(folder)?.places.at(-1)
  if (shared === undefined || isOnlyCheckout(folder)) return []
  const all = join(shared, 'worktrees')
  return readdirSync(all).flatMap(name => {
    const notes = join(all, name)
    const link = textOf(join(notes, 'gitdir')).trim()
    const gitDir = link && gitDirOf(dirname(resolve(notes, link)))
    const isCopied = gitDir && realpathSync.native(gitDir) !== realpathSync.native(notes)
    return isCopied && textOf(join(notes, 'HEAD')).trim() === `ref: refs/heads/${branch}` ? notes : []
  })
}

/** The checkouts that git lists anywhere within a folder. */
const listedWithin = async (folder: string, home: string): Promise<readonly Listed[]> => {
  if (!existsSync(home) || isOnlyCheckout(folder)) return []
  return (await listedCheckouts(folder)).filter(({ top }) => isWithin(realpathSync.native(home), top))
}

const listedCheckouts = async (folder: string): Promise<readonly Listed[]> => {
  const listing = await tryGit(folder, ['worktree', 'list', '--porcelain'])
  // The first is the repository itself.
  const [, ...blocks] = listing.split(/\r?\n\r?\n/)
  return blocks.flatMap(block => {
    const top = worktreePath(block)
    return top ? { top, branch: /^branch refs\/heads\/(.+)$/m.exec(block)?.[1] } : []
  })
}

/** The folder in one block of git's list. */
const worktreePath = (block: string): string | undefined => {
  const path = /^worktree (.+)$/m.exec(block)?.[1]
  return path && normalize(path)
}

/** Two projects may share a repository and a name, and then a folder of checkouts. */
const OWNER_FILE = `${PRODUCT_ID}-project`

/** Notes with git's own files which project a checkout belongs to. */
export const markOwner = (top: string, folder: string): void => {
  const gitDir = gitDirOf(top)
  if (gitDir) writeFileSync(join(gitDir, OWNER_FILE), folder)
}

/** The folder of the project that a checkout belongs to, if it is known and still there. */
export const ownerOf = (top: string): string | undefined => {
  const gitDir = gitDirOf(top)
  const owner = gitDir && textOf(join(gitDir, OWNER_FILE))
  return owner && existsSync(owner) ? owner : undefined
}

const isAnothers = (top: string, folder: string): boolean => (ownerOf(top) ?? folder) !== folder

const textOf = (file: string): string => {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return '' // Each of these files says something only by being there.
  }
}
