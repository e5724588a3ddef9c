/** Sprints: a goal, the cards planned for it, and what was learned at its end. */
import { sum } from '../basics/lists'
import type { Timestamp } from '../basics/timestamp'
import { type BoardCard, spentOn } from '../board/board'
import { runningSprint } from '../board/sprintChoices'
import type { TodoTarget } from '../channels/board'
import type { Snapshot } from '../channels/officeEvents'

/** One sprint. The cards on it now are those whose `sprintId` names it. */
export type Sprint = {
  readonly id: string
  /** One line. */
  readonly goal: string
  readonly status: 'planning' | 'active' | 'closed'
  readonly createdAt: Timestamp
  readonly updatedAt?: Timestamp
  /** The account of the person whose lead planned it, in a project that a team shares. */
  readonly plannedBy?: string
  /** The planned length; 7 when absent. */
  readonly days?: number
  /** The spending cap in dollars; none when absent or 0. */
  readonly budgetUsd?: number
  /** The cards of the plan as it was made, in order. */
  readonly cardIds: readonly string[]
  /** Oldest first. */
  readonly burndown: readonly BurndownPoint[]
  readonly startsAt?: Timestamp
  /** Shown as days left; it doesn't close the sprint. */
  readonly endsAt?: Timestamp
  /** The budget is used up, so no new card starts. */
  readonly paused?: boolean
  /** The shares of the budget already announced, in percent. */
  readonly warned?: readonly number[]
  readonly closedAt?: Timestamp
  readonly retro?: Retro
}

export const cardsOf = ({ id }: Pick<Sprint, 'id'>, board: readonly BoardCard[]): readonly BoardCard[] =>
  board.filter(({ sprintId }) => sprintId === id)

/** The dollars spent on a sprint's cards. */
export const sprintSpend = (sprint: Pick<Sprint, 'id'>, board: readonly BoardCard[]): number =>
  sum(cardsOf(sprint, board).map(spentOn))

/** How many of a sprint's cards aren't done. */
export const cardsLeft = (sprint: Pick<Sprint, 'id'>, board: readonly BoardCard[]): number =>
  cardsOf(sprint, board).filter(({ column }) => column !== 'done').length

type Starters = Partial<Pick<Snapshot, 'autoStart' | 'agents'>>

/** Whether an active sprint starts its cards unasked. Without the agents, only the setting counts. */
export const sprintAutoRuns = ({ autoStart, agents }: Starters): boolean => {
  const lead = agents?.find(({ orchestrator }) => orchestrator)
  return autoStart === true || (lead?.permissionMode ?? lead?.defaultPermissionMode) === 'bypassPermissions'
}

/** Whether it does so now. */
export const startsItsCards = ({ status, paused }: Sprint, office: Starters): boolean =>
  status === 'active' && !paused && sprintAutoRuns(office)

/** The sprint that a quick to-do lands in; none means the general board. */
export const sprintForTodo = (target: TodoTarget, sprints: readonly Sprint[]): string | undefined =>
  (
    sprints.find(({ id, status }) => id === target.sprintId && status !== 'closed') ??
    (target.thisSprint ? runningSprint(sprints) : undefined)
  )?.id

/** How much of a sprint was left at a moment. */
type BurndownPoint = {
  readonly at: Timestamp
  /** Cards not done. */
  readonly cards: number
  /** Dollars of the budget left; absent without a budget. */
  readonly usd?: number
}

/** What the lead made of a finished sprint. */
export type Retro = {
  /** "running" while the lead writes it. */
  readonly status: 'running' | 'proposed'
  readonly summary: string
  readonly wentWell: readonly string[]
  readonly wentBadly: readonly string[]
  readonly agentEdits: readonly AgentEdit[]
  readonly at: Timestamp
}

/** New instructions for an agent, which the person accepts or declines. */
export type AgentEdit = {
  readonly agentId: string
  readonly rationale: string
  /** As they were when the retro was written. */
  readonly oldInstructions: string
  readonly newInstructions: string
  readonly decision?: 'accepted' | 'declined'
}

/** A sprint with the end that it had `before`: nobody opens one again. */
export const stillClosed = (sprint: Sprint, before: Sprint | undefined): Sprint => {
  if (before?.status !== 'closed' || sprint.status === 'closed') return sprint
  const { status, closedAt, retro } = before
  return { ...sprint, status, closedAt, retro }
}
