import { sum, unique } from '../basics/lists'
import type { BoardCard } from '../board/board'

/** What an agent's cards add up to. */
export type TrackRecord = {
  readonly sprints: number
  readonly cardsDone: number
  /** From 0 to 1; absent when none of its cards was reviewed. */
  readonly passRate?: number
  /** In dollars, over the done cards that have a cost. */
  readonly avgCost?: number
  /** Some of these cost more than is known. */
  readonly unpriced?: true
}

export const teamHistory = (agentId: string, board: readonly BoardCard[]): TrackRecord => {
  const cards = board.filter(({ assignee }) => assignee === agentId)
  const done = cards.filter(({ column }) => column === 'done')
  const passes = sum(cards.map(({ reviewPasses = 0 }) => reviewPasses))
  const reviews = passes + sum(cards.map(({ reviewFails = 0 }) => reviewFails))
  const costs = done.flatMap(({ actual }) => actual?.usd ?? [])
  return {
    sprints: unique(cards.flatMap(({ sprintId }) => sprintId || [])).length,
    cardsDone: done.length,
    ...(reviews > 0 && { passRate: passes / reviews }),
    ...(costs.length > 0 && { avgCost: sum(costs) / costs.length }),
    ...(done.some(({ actual }) => actual?.unpriced) && { unpriced: true }),
  }
}
