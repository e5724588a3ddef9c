/** The files that a card plans to change, or has changed, and the three sections of its brief. */
import { unique } from '../../shared/basics/lists'
import type { BoardCard } from '../../shared/board/board'
import { partsFromBrief } from '../../shared/board/briefs'
import type { TurnChanges } from '../../shared/chat/work'
import type { Task } from '../../shared/tasks/tasks'

/** Where a change ends up, in words. */
export const SCOPE_LABEL = {
  app: 'App · ships to everyone',
  project: 'This project only',
  website: 'Website',
} as const

type Scope = keyof typeof SCOPE_LABEL

export type TouchChip = {
  readonly label: string
  readonly path: string
  /** A folder or a pattern, not one file. */
  readonly isArea: boolean
}

type Touches = {
  readonly chips: readonly TouchChip[]
  /** The files were changed; otherwise they are planned. */
  readonly changed: boolean
  readonly scope?: Scope
}

type Touching = Pick<BoardCard, 'taskId' | 'column' | 'files' | 'scope' | 'report'>

/** What a card's turns changed, relative to the folder they worked in. */
export const changedFiles = (
  { taskId }: Pick<BoardCard, 'taskId'>,
  turns: readonly TurnChanges[],
  folder: string,
): readonly string[] => {
  if (!taskId) return []
  const root = folder.endsWith('/') ? folder : `${folder}/`
  const paths = turns
    .filter(turn => turn.taskId === taskId && !turn.undone)
    .flatMap(({ files }) => files.map(({ path }) => (path.startsWith(root) ? path.slice(root.length) : path)))
  return [...new Set(paths)]
}

export const touches = (
  card: Touching,
  task: Pick<Task, 'status' | 'changedFiles' | 'madeFiles'> | undefined,
  turns: readonly TurnChanges[],
  folder: string,
): Touches | undefined => {
  const scope = isScope(card.scope) ? card.scope : undefined
  const finished = task ? task.status === 'done' : card.column === 'done'
  const edited = task?.changedFiles ?? changedFiles(card, turns, folder)
  const own = finished ? unique([...edited, ...(task?.madeFiles ?? [])]) : []
  const changed = task ? own : (card.report?.files ?? own)
  const files = changed.length ? changed : (card.files ?? []).filter(file => file.trim())
  if (!files.length && !scope) return undefined
  return { chips: files.map(chip), changed: changed.length > 0, ...(scope && { scope }) }
}

export const isScope = (scope: string | undefined): scope is Scope =>
  scope !== undefined && Object.hasOwn(SCOPE_LABEL, scope)

const chip = (path: string): TouchChip => {
  const isArea = /\/$|[*?]/.test(path)
  return { label: (!isArea && path.split('/').at(-1)) || path, path, isArea }
}

export type Sections = { readonly problem: string; readonly solution: string; readonly doneWhen: string }

/** A structured brief's sections; nothing unless all three say something. */
export const sectionsOf = (
  card: Pick<BoardCard, 'problem' | 'solution' | 'doneWhen'> | undefined,
): Sections | undefined => {
  const problem = card?.problem?.trim()
  const solution = card?.solution?.trim()
  const doneWhen = card?.doneWhen?.trim()
  return problem && solution && doneWhen ? { problem, solution, doneWhen } : undefined
}

/** The same of a brief that is written in sections, also when one of them was emptied. */
export const writtenSections = (card: BoardCard | undefined): Sections | undefined => {
  const { problem = '', solution = '', doneWhen = '' } = partsFromBrief(card?.description ?? '') ?? {}
  return sectionsOf(card) ?? (problem || solution ? { problem, solution, doneWhen } : undefined)
}
