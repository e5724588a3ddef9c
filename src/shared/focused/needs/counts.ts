/** Whose each need is. Every count beside a person or a team comes from here, so all of them add up to the list. */
import type { AgentInfo } from '../../agents/agents'
import type { BoardCard } from '../../board/board'
import { cardsById } from '../../board/cardIndex'
import type { NeedsYouItem } from './items'

type Board = readonly BoardCard[]

const needOwner = (item: NeedsYouItem, board: Board): string | undefined =>
  item.agentId ?? item.ask?.agentId ?? item.step?.agentId ?? assigneeOf(item, board) ?? item.from

/** By agent. What no hire owns is the manager's, and without a manager the empty id's. */
export const needCounts = (
  items: readonly NeedsYouItem[],
  board: Board,
  agents: readonly AgentInfo[],
): ReadonlyMap<string, number> => {
  const managerId = agents.find(({ orchestrator }) => orchestrator)?.id ?? ''
  const counts = new Map<string, number>()
  for (const item of items) {
    const id = personOf(needOwner(item, board), agents)?.id ?? managerId
    counts.set(id, (counts.get(id) ?? 0) + 1)
  }
  return counts
}

/** The name of the hire that an item is from, where that is known. */
export const whoFrom = (
  item: NeedsYouItem,
  { board, agents }: { readonly board: Board; readonly agents: readonly AgentInfo[] },
): string | undefined =>
  personOf(item.from ?? item.ask?.agentId ?? item.agentId ?? assigneeOf(item, board), agents)?.name

const assigneeOf = ({ cardId }: NeedsYouItem, board: Board): string | undefined =>
  cardId && (cardsById(board).get(cardId)?.assignee || undefined)

const personOf = (id: string | undefined, agents: readonly AgentInfo[]): AgentInfo | undefined =>
  agents.find(agent => agent.id === id && !agent.builtIn)
