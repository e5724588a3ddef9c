/** What a finished card offers: a look at what it made, Approve and Undo. */
import type { ProjectSettings } from '../app/projectSettings'
import { own } from '../basics/shapes'
import type { Timestamp } from '../basics/timestamp'
import type { BoardCard } from '../board/board'
import type { TurnChanges, WorktreeRecord } from '../chat/work'
import { isFinished, type Tasks } from '../tasks/taskStates'
import { changesAsked, PR_WAITS } from './onGitHub'

type CardOutcome = {
  readonly preview: boolean
  readonly approve: boolean
  /** By setting its branch aside, or by putting back what its turns edited. */
  readonly undo?: 'branch' | 'checkpoints'
}

/** By card, as the window has them or as the engine does. */
export type Checkouts = Readonly<Record<string, WorktreeRecord>> | ReadonlyMap<string, WorktreeRecord>

type Work = {
  readonly tasks: Tasks
  readonly worktrees: Checkouts
  readonly turns: readonly TurnChanges[]
}

/** A card that works in its parent's checkout lands and is undone only with its parent. */
export const cardOutcome = (
  card: Pick<BoardCard, 'id' | 'column' | 'taskId' | 'parentId' | 'doneNote'>,
  { tasks, worktrees, turns }: Work,
): CardOutcome => {
  if (!isFinished(card, tasks)) return { preview: false, approve: false }
  const shares = landsWithParent(card, worktrees)
  const offer = { preview: true, approve: !shares && canApprove(card, worktrees) }
  if (shares || hasMerged(card)) return offer
  if (checkoutOf(worktrees, card.id)) return { ...offer, undo: 'branch' }
  return turns.some(
    turn => turn.taskId === card.taskId && turn.files.length > 0 && !turn.undone && !turn.landed,
  )
    ? { ...offer, undo: 'checkpoints' }
    : offer
}

/** Whether a card's branch is on its way onto its base: by itself, or because somebody approved it. */
export const isLanding = (
  { id, column, merging }: Pick<BoardCard, 'id' | 'column' | 'merging'>,
  worktrees: Checkouts,
): boolean => column === 'review' && (merging === true || checkoutOf(worktrees, id)?.landAsked !== undefined)

/** Whether finished work waits for the person to say if it may leave this computer. The lead's chat asks that. */
export const waitsToPush = (board: readonly Pick<BoardCard, 'id'>[], worktrees: Checkouts): boolean =>
  board.some(({ id }) => checkoutOf(worktrees, id)?.pr?.waitsFor === 'push')

/** Whether finished work can be approved here. While it only waits for somebody on GitHub to look at it, it still can. */
export const canApprove = (
  card: Pick<BoardCard, 'id' | 'column' | 'merging'>,
  worktrees: Checkouts,
): boolean =>
  card.column === 'review' &&
  (!isLanding(card, worktrees) || checkoutOf(worktrees, card.id)?.pr?.waitsFor === 'look')

/** What a card's pull request waits for on GitHub, in words; nothing when that isn't what the card waits for. */
export const waitsOnGitHub = (
  { id, column }: Pick<BoardCard, 'id' | 'column'>,
  worktrees: Checkouts,
): string | undefined => {
  const { landAsked, pr } = checkoutOf(worktrees, id) ?? {}
  return column === 'review' && landAsked && pr?.waitsFor ? PR_WAITS[pr.waitsFor] : undefined
}

/** Who has asked for changes to a card's work on GitHub, in a sentence; nothing when nobody has. */
export const changesAskedOnGitHub = (
  { id, column }: Pick<BoardCard, 'id' | 'column'>,
  worktrees: Checkouts,
): string | undefined => {
  const objectors = checkoutOf(worktrees, id)?.pr?.objectors
  return column === 'review' && objectors ? changesAsked(objectors) : undefined
}

/** Whether a card's work lies in its parent's checkout, and lands with that. */
export const landsWithParent = (
  { id, parentId = '' }: Pick<BoardCard, 'id' | 'parentId'>,
  worktrees: Checkouts,
): boolean => checkoutOf(worktrees, parentId) !== undefined && !checkoutOf(worktrees, id)

const checkoutOf = (worktrees: Checkouts, id: string): WorktreeRecord | undefined =>
  isMap(worktrees) ? worktrees.get(id) : own(worktrees, id)

const isMap = (worktrees: Checkouts): worktrees is ReadonlyMap<string, WorktreeRecord> =>
  worktrees instanceof Map

export const hasMerged = ({ doneNote }: Pick<BoardCard, 'doneNote'>): boolean =>
  doneNote?.includes('merged into') ?? false

/** The name under which an undone card's branch goes on. */
export const setAsideName = (branch: string, now: Timestamp): string => `${branch}-undone-${now.toString(36)}`

/** Where builds put a site, in the order to look; the last is a plain site. */
const BUILD_DIRS: readonly string[] = ['dist', 'build', 'out', 'public', '.']

type PreviewPlan =
  | { readonly kind: 'dev'; readonly command: string; readonly url: string }
  | { readonly kind: 'build'; readonly dir: string }
  | { readonly kind: 'none' }

/** Where a dev server answers. People write it as they see it, such as "localhost:5173". */
export const devAddress = (url: string): string =>
  !url.trim() || url.includes('://') ? url.trim() : `http://${url.trim()}`

/** `exists` is asked about paths within the card's folder. */
export const previewPlan = (
  { command, url }: ProjectSettings['dev'],
  exists: (path: string) => boolean,
): PreviewPlan => {
  if (command.trim() && url.trim()) return { kind: 'dev', command, url: devAddress(url) }
  const dir = BUILD_DIRS.find(name => exists(name === '.' ? 'index.html' : `${name}/index.html`))
  return dir ? { kind: 'build', dir } : { kind: 'none' }
}
