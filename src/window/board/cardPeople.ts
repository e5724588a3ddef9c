/**
 * The two who hang on a card: its owner, a person who answers for it, and the agent that does the work. Older cards
 * have one field for both, the assignee, and a person found there counts as the owner.
 */
import type { BoardCard, CardPatch } from '../../shared/board/board'
import { isPerson } from '../../shared/board/people'

type People = Pick<BoardCard, 'owner' | 'assignee'>

/** Whether a value names a person and not an agent. */
const isHuman = isPerson

export const cardOwner = ({ owner, assignee }: People): string | undefined =>
  owner || (isHuman(assignee) ? assignee : undefined)

export const cardAgent = ({ assignee }: People): string | undefined =>
  assignee && !isHuman(assignee) ? assignee : undefined

/** What to save on a card to give it an owner, who then stands in one field only. */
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
