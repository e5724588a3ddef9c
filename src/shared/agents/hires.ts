/**
 * Whose agent is meant. An agent's id is made of its name, so two people who share a project may each have hired a "mia".
 * When each was hired tells them apart. Here, the one that only a teammate has is "mia@1735500000000", which no agent of
 * one's own is called: wherever a card's agent is looked up, hers isn't taken for it. Once git has brought her file too, both
 * are on the team: who came first stays "mia", and the other is "mia-1735500000000".
 */
import type { Timestamp } from '../basics/timestamp'
import type { BoardCard } from '../board/board'
import { isPerson } from '../board/people'

/** An agent as the computer calls it that has it. Those that come with a project were hired by nobody. */
export type Hire = { readonly id: string; readonly hiredAt?: Timestamp | undefined }

/** What an agent is called here that is on the team elsewhere. */
export const theirHire = ({ id, hiredAt }: Hire): string => (hiredAt === undefined ? id : `${id}@${hiredAt}`)

/** The agent that is called so here. Without the time it is one's own, or nobody knows whose. */
export const hireCalled = (called: string): Hire => {
  const [, id, hiredAt] = /^(.+)@(\d+)$/.exec(called) ?? []
  return id === undefined ? { id: called } : { id, hiredAt: Number(hiredAt) }
}

/** What an agent is called, and its file, where another one has its name already. */
export const hireBeside = ({ id, hiredAt }: Hire): string => (hiredAt === undefined ? id : `${id}-${hiredAt}`)

/** An agent by the name that it was hired with, whatever it is called here. */
export const hireAsHired = (hire: Hire): Hire => {
  const { id, hiredAt } = hire
  const end = `-${hiredAt}`
  return hiredAt !== undefined && id.endsWith(end) ? { id: id.slice(0, -end.length) || id, hiredAt } : hire
}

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
