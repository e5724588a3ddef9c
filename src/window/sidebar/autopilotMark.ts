/** How an Autopilot run stands, as a mark beside its place. */
import type { BoardCard } from '../../shared/board/board'
import type { AutopilotRun } from '../../shared/planning/autopilot'
import { waitsByItself } from '../../shared/standing/cardNeeds'

/** It works by itself, or it waits for the person; nothing while there is no run to speak of. */
export const autopilotMark = (
  { status, plan }: AutopilotRun,
  board: readonly BoardCard[],
): 'live' | 'wait' | undefined => {
  if (status === 'waiting' || status === 'checkpoint') return 'wait'
  if (status !== 'running' && status !== 'paused') return undefined
  const planned = new Set(plan.map(({ cardId }) => cardId))
  const asks = ({ id, needsInput }: BoardCard): boolean =>
    needsInput !== undefined && !waitsByItself(needsInput) && planned.has(id)
  return board.some(asks) ? 'wait' : 'live'
}
