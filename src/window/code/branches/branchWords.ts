/** How branches are worded and listed wherever the window shows them. */
import type { View } from '../../../shared/app/view'
import { plural } from '../../../shared/basics/words'
import type { Branch, CheckoutAnswer } from '../../../shared/channels/branches'
import { branchLabel } from '../../../shared/git/branches'

export const DETACHED = 'Detached HEAD'

/** The checked-out branch, and how much of the work branch its base lacks. */
export const branchBadge = (
  view: View,
  current: string | undefined,
  work: string | undefined,
  base: string | undefined,
  ahead: number,
): string => {
  const branch = current ? branchLabel(view, current, { work, base }) : DETACHED
  if (!work || !base || work === base || ahead <= 0) return branch
  if (view === 'simple') return `${branch} · ${ahead} not released`
  return `${branch} · ${current === work ? `${ahead} ahead of ${base}` : `${work} ${ahead} ahead`}`
}

/** How far a branch is from its upstream: "↑2 ↓1". */
export const syncText = ({ ahead, behind }: Pick<Branch, 'ahead' | 'behind'>): string =>
  [ahead > 0 && `↑${ahead}`, behind > 0 && `↓${behind}`].filter(Boolean).join(' ')

/** The branches whose names hold what was typed: the local ones with the current first, and the remote ones. */
export const pickerList = (
  branches: readonly Branch[],
  query: string,
): { readonly local: readonly Branch[]; readonly remote: readonly Branch[] } => {
  const hits = matching(branches, query).toSorted(
    (one, other) => Number(other.current) - Number(one.current) || one.name.localeCompare(other.name),
  )
  return { local: hits.filter(({ remote }) => !remote), remote: hits.filter(({ remote }) => remote) }
}

export const matching = (branches: readonly Branch[], query: string): readonly Branch[] => {
  const sought = query.trim().toLowerCase()
  return branches.filter(({ name }) => name.toLowerCase().includes(sought))
}

/** Why a list of branches is empty. */
export const noBranches = (query: string): string =>
  query.trim() ? `No branch matches “${query}”.` : 'No branches yet.'

/** A switch that waits for what becomes of changed files. */
export type PendingSwitch = {
  readonly branch: string
  readonly dirty: number
  /** May be empty. */
  readonly files: readonly string[]
}

/** What holds a switch up; nothing when it has happened. */
export const pendingSwitch = (
  branch: string,
  { dirty, files = [] }: CheckoutAnswer,
): PendingSwitch | undefined => (dirty ? { branch, dirty, files } : undefined)

const NAMED_FILES = 5

export const dirtyText = ({ branch, dirty, files }: PendingSwitch, current = 'a detached HEAD'): string => {
  const more = files.length > NAMED_FILES ? ` and ${files.length - NAMED_FILES} more` : ''
  const named = files.length ? ` (${files.slice(0, NAMED_FILES).join(', ')}${more})` : ''
  const has = dirty === 1 ? 'has' : 'have'
  return `${plural(dirty, 'file')} ${has} uncommitted changes on ${current}${named}. Keep them before switching to ${branch}. The board and untracked files stay as they are.`
}
