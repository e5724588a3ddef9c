/** How an Autopilot run stands, as a mark beside its place. */
import type { BoardCard } from '../../shared/board/board'
import { needOfCard, type Standings } from '../../shared/standing/cardNeeds'
import { isUpToYou } from '../../shared/standing/projectNeeds'

/** It works by itself, or it waits for the person; nothing while there is no run to speak of. */
export const autopilotMark = (office: Standings): 'live' | 'wait' | undefined => {
  const { status, plan } = office.autopilot
  if (status === 'waiting' || isUpToYou(office.autopilot, office.board)) return 'wait'
  if (status !== 'running' && status !== 'paused') return undefined
  const planned = new Set(plan.map(({ cardId }) => cardId))
  const asks = (card: BoardCard): boolean => planned.has(card.id) && needOfCard(card, office) !== undefined
  return office.board.some(asks) ? 'wait' : 'live'
}
