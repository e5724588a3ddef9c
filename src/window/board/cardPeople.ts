/**
 * The two who hang on a card: its owner, a person who answers for it, and the agent that does the work. A person in the
 * agent's place does the work themselves, and is the owner where the card names no other.
 */
import { isTheirHires, knownAgents, nameInId } from '../../shared/agents/hires'
import type { BoardCard, CardPatch } from '../../shared/board/board'
import { isPerson } from '../../shared/board/people'
import { isTeammates } from '../../shared/standing/cardNeeds'
import { findTask } from '../../shared/tasks/taskStates'
import { agentName } from '../agents/agentName'
import type { OfficeState } from '../app/state/officeState'
import { tasksById } from '../app/state/taskList'

type People = Pick<BoardCard, 'owner' | 'assignee'>

/** Whether a value names a person and not an agent. */
const isHuman = isPerson

export const cardOwner = ({ owner, assignee }: People): string | undefined =>
  owner || (isHuman(assignee) ? assignee : undefined)

export const cardAgent = ({ assignee }: People): string | undefined =>
  assignee && !isHuman(assignee) ? assignee : undefined

/** What a card's agent is called that isn't on the team here, but on that of somebody who shares the project. */
export const teammatesHire = (
  card: People,
  team: Pick<OfficeState, 'agents' | 'former' | 'myReviews'>,
): string | undefined => (isTheirHires(card, knownAgents(team)) ? nameInId(card.assignee ?? '') : undefined)

/** Whether a card's agent is on the computer of somebody who shares the project, or on another one of the person's own. */
export const isElsewhere = (
  card: Pick<BoardCard, 'column' | 'taskId'>,
  { tasks, myReviews }: Pick<OfficeState, 'tasks' | 'myReviews'>,
): boolean => card.column === 'doing' && isTeammates(card, { tasks: tasksById(tasks), myReviews })

/** Whose work ends when a card is deleted, as the question before that says it. */
export const stopsWithCard = (card: BoardCard, office: OfficeState): string | undefined => {
  if (isElsewhere(card, office)) return 'An agent on another computer has it under way, and stops.'
  const task = findTask(tasksById(office.tasks), card.taskId)
  return task?.status === 'running'
    ? `${agentName(office.agents, task.agentId)} is working on it, and stops.`
    : undefined
}

/** What to save on a card to give it an owner. A person in the agent's place gives way: no agent starts by that. */
export const ownerPatch = ({ assignee }: People, owner: string): CardPatch => ({
  owner: owner || undefined,
  ...(isHuman(assignee) && { assignee: undefined }),
})

/** What to save on a card to give it an agent. A person whose place the agent takes becomes the owner. */
export const agentPatch = ({ owner, assignee }: People, agent: string): CardPatch => ({
  assignee: agent || undefined,
  ...(isHuman(assignee) && !owner && { owner: assignee }),
})

/** The board's filter by person or agent. */
export const matchesWho = (card: People, who: string): boolean =>
  who === 'all' || who === cardOwner(card) || who === cardAgent(card)
