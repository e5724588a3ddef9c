/** Agents that are on the team of somebody who shares the project, and not on this one. */
import type { BoardCard } from '../board/board'
import { isPerson } from '../board/people'

/** What an agent is called that isn't here: its id, without what makes that its own on every computer. */
export const nameInId = (agentId: string): string => agentId.replace(/-[\da-f]{4}$/, '')

/** The agents that a project knows here, those included who have left. */
export type KnownAgents = { readonly isShared: boolean; readonly knows: (agentId: string) => boolean }

type Team = {
  readonly agents?: readonly { readonly id: string }[] | undefined
  readonly former?: readonly { readonly id: string }[] | undefined
  readonly myReviews?: { readonly userId?: string | undefined } | undefined
}

export const knownAgents = ({ agents = [], former = [], myReviews }: Team): KnownAgents => ({
  isShared: myReviews?.userId !== undefined,
  knows: agentId => [agents, former].some(list => list.some(({ id }) => id === agentId)),
})

/** Whether a card's agent is only on the team of somebody who shares the project. */
export const isTheirHires = (
  { assignee }: Pick<BoardCard, 'assignee'>,
  { isShared, knows }: KnownAgents,
): boolean => isShared && Boolean(assignee) && !isPerson(assignee) && !knows(assignee ?? '')

/** Whether a teammate does a card, or has given it to an agent of theirs: no run here takes it, or pays for it. */
export const isTeammatesToDo = (card: Pick<BoardCard, 'assignee'>, known: KnownAgents): boolean =>
  isTheirHires(card, known) || (known.isShared && isPerson(card.assignee) && card.assignee !== 'me')
