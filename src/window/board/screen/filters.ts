/** Which cards the board shows. */
import { cutText } from '../../../shared/basics/cutText'
import type { BoardCard } from '../../../shared/board/board'
import { needsMyReview } from '../../../shared/board/people'
import { needOfCard } from '../../../shared/standing/cardNeeds'
import { isBlocked, waitOf, waitStatus } from '../../../shared/board/waitStatus'
import { isActiveTask } from '../../../shared/tasks/tasks'
import { findTask } from '../../../shared/tasks/taskStates'
import type { OfficeState } from '../../app/state/officeState'
import { standingsOf } from '../../app/state/standings'
import { tasksById } from '../../app/state/taskList'
import type { KnownSettings } from '../../settings/useProjectSettings'
import type { Option } from '../../ui/fields/option'
import { agentChoices, othersOf, personChoices } from '../cardChoices'
import { matchesWho } from '../cardPeople'

/**
 * “waiting” and “blocked” are compared directly with the kind that waitStatus returns, so they
 * must keep the same spelling as those kinds.
 */
type StatusFilter = 'all' | 'running' | 'review' | 'mine' | 'input' | 'waiting' | 'blocked'

export type Filters = {
  /** "all", "me", "person:<name>" or an agent's id. */
  readonly who: string
  /** "all", "none" or a sprint's id. */
  readonly sprint: string
  /** Hides the cards without a sprint while one is selected. */
  readonly onlySprint: boolean
  readonly status: StatusFilter
}

/**
 * The state in which shownCards passes the whole board. filtersInForce and filtersWith fall back
 * to the same “all”, so each list of choices has to go on offering it.
 */
export const NO_FILTERS: Filters = { who: 'all', sprint: 'all', onlySprint: false, status: 'all' }

/**
 * The keys match those of Filters, since filtersInForce looks up both by the same name. onlySprint
 * has no list, as it is a plain switch.
 */
export type FilterChoices = {
  readonly who: readonly Option<string>[]
  readonly sprint: readonly Option<string>[]
  readonly status: readonly Option<StatusFilter>[]
}

/**
 * A goal of exactly 40 characters stays whole; one of 41 is cut and gets an ellipsis.
 */
const LONGEST_GOAL = 40
const SPRINT_MARK = { closed: '✓ ', active: '● ', planning: '' } as const

/**
 * The sprints are listed last first, through a reversed copy, so the office's own list keeps its
 * order. “In review” depends on withReview, and “Needs my review” on a user id in the settings, so
 * it is left out while these are undefined.
 */
export const filterChoices = (
  { agents, sprints }: OfficeState,
  settings: KnownSettings | undefined,
  withReview: boolean,
): FilterChoices => ({
  who: [
    { value: 'all', label: 'Everyone' },
    { value: 'me', label: 'Me' },
    ...personChoices(othersOf(settings)),
    ...agentChoices(agents),
  ],
  sprint: [
    { value: 'all', label: 'All cards' },
    { value: 'none', label: 'No sprint' },
    ...sprints.toReversed().map(({ id, status, goal }) => ({
      value: id,
      label: `${SPRINT_MARK[status]}${goal.length > LONGEST_GOAL ? `${cutText(goal, LONGEST_GOAL)}…` : goal}`,
    })),
  ],
  status: STATUSES.filter(({ value }) =>
    value === 'review' ? withReview : value !== 'mine' || settings?.myUserId,
  ),
})

/**
 * Declared after filterChoices, which is fine because that reads it only when called, once the
 * module has loaded.
 */
const STATUSES: FilterChoices['status'] = [
  { value: 'all', label: 'Any status' },
  { value: 'running', label: 'Running' },
  { value: 'review', label: 'In review' },
  { value: 'mine', label: 'Needs my review' },
  { value: 'input', label: 'Needs you' },
  { value: 'waiting', label: 'Waiting' },
  { value: 'blocked', label: 'Blocked' },
]

/** The filters without a choice that is no longer on offer, which would hide cards for no reason to be seen. */
export const filtersInForce = (filters: Filters, choices: FilterChoices): Filters => {
  const gone = (['who', 'sprint', 'status'] as const).filter(
    name => !choices[name].some(({ value }) => value === filters[name]),
  )
  // With nothing gone, this returns the very object that came in. Otherwise each lost choice
  // becomes “all” in a copy, and onlySprint is kept as it was.
  return gone.reduce((rest, name) => ({ ...rest, [name]: 'all' }), filters)
}

/**
 * A card must pass all three tests, and the board's order is kept. The status comes last because
 * it alone needs the whole office.
 */
export const shownCards = (office: OfficeState, filters: Filters): readonly BoardCard[] =>
  office.board.filter(
    card =>
      matchesWho(card, filters.who) && inSprint(card, filters) && hasStatus(card, filters.status, office),
  )

/** The filters without those that may hide a card that was just made. */
export const filtersWith = (
  card: Pick<BoardCard, 'column' | 'sprintId' | 'owner' | 'assignee'>,
  filters: Filters,
): Filters => ({
  ...filters,
  who: matchesWho(card, filters.who) ? filters.who : 'all',
  sprint: inSprint(card, { ...filters, onlySprint: false }) ? filters.sprint : 'all',
  onlySprint: filters.onlySprint && inSprint(card, filters),
  status: 'all',
})

/** Every sprint shows all of Backlog, to pull from. */
const inSprint = (
  { sprintId, column }: Pick<BoardCard, 'sprintId' | 'column'>,
  { sprint, onlySprint }: Filters,
): boolean => {
  if (sprint === 'all') return true
  // This comes before the rule for Backlog, so a card there that has a sprint is hidden under
  // “none”. onlySprint plays no part here or under “all”.
  if (sprint === 'none') return !sprintId
  // With sprint “s” selected, a card of “other” passes only from Backlog, and a card without a
  // sprint passes unless onlySprint is set. filtersWith relies on that split to lift the switch
  // without lifting the sprint.
  return column === 'backlog' || (sprintId ? sprintId === sprint : !onlySprint)
}

const hasStatus = (card: BoardCard, status: StatusFilter, office: OfficeState): boolean => {
  if (status === 'all') return true
  if (status === 'review') return card.column === 'review'
  if (status === 'mine') return needsMyReview(card, office.myReviews)
  const tasks = tasksById(office.tasks)
  if (status === 'input') return needOfCard(card, standingsOf(office)) !== undefined
  if (status === 'running') {
    const task = findTask(tasks, card.taskId)
    // A card whose review is running counts too, even when its own task is no longer active.
    return isActiveTask(task?.status) || card.review?.verdict === 'running'
  }
  // Only “waiting” and “blocked” get this far. Both need the wait, so it is worked out once.
  const wait = waitOf(card, office.board, tasks)
  if (wait && waitStatus(wait, office.board, tasks, office)?.kind === status) return true
  // This catches cards that are blocked without a matching wait, such as “behind” in the tests.
  // The wait is passed along, and a card that is merely waiting, such as “waits”, is expected not
  // to show up here as well.
  return status === 'blocked' && isBlocked(card, wait, office.board)
}
