/** How an office's cards stand, as `shared/standing` reads them. */
import type { BoardCard } from '../../../shared/board/board'
import type { Standings } from '../../../shared/standing/cardNeeds'
import type { OfficeState } from './officeState'
import { tasksById } from './taskList'

/**
 * Keeps a result while these fields of an office keep their identity: the latest one for each board. Most events touch none
 * of them.
 */
export const whileSame = <Result>(
  fields: readonly (keyof OfficeState)[],
  work: (office: OfficeState) => Result,
): ((office: OfficeState) => Result) => {
  const latest = new WeakMap<readonly BoardCard[], { readonly from: OfficeState; readonly result: Result }>()
  return office => {
    const known = latest.get(office.board)
    if (known && fields.every(field => known.from[field] === office[field])) return known.result
    const result = work(office)
    latest.set(office.board, { from: office, result })
    return result
  }
}

/** All of an office that says how a card stands. */
const STANDING_FIELDS = [
  'agents',
  'board',
  'tasks',
  'autopilot',
  'worktrees',
  'myReviews',
  'taskInbox',
  'sprints',
  'autoStart',
  'dailyBudget',
  'spendToday',
  'unlimitedUsage',
  'teamBudget',
] as const satisfies readonly (keyof OfficeState)[]

/** The same object until a card may stand differently. */
export const standingsOf: (office: OfficeState) => Standings = whileSame(STANDING_FIELDS, office => ({
  ...office,
  tasks: tasksById(office.tasks),
}))
