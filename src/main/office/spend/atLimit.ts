/** What waits for a plan's limit. All of it would start at once on an API key or a cloud account, which somebody has to pay. */
import { CLAUDE } from '../../../shared/accounts/plans'
import type { BoardCard } from '../../../shared/board/board'
import type { LiveAgent, QueueItem } from '../agents/liveAgent'
import type { Office } from '../office'

export const atLimitMethods = {
  /** The cards that stopped at a limit and would go on with Claude. */
  cardsAtLimit(this: Office): readonly BoardCard[] {
    return this.board.list.filter(({ taskId, needsInput }) => {
      const agent = this.agents.get(this.taskById(taskId)?.agentId ?? '')
      return needsInput?.reason === 'usage-limit' && !!agent && this.takesClaude(agent)
    })
  },

  /** The queued turns that a limit holds back and that would run on Claude. */
  turnsAtLimit(this: Office, agent: LiveAgent): readonly QueueItem[] {
    const isOut = this.routable(agent) ? this.allPlansOut() : this.planOutUntil(CLAUDE) > 0
    return isOut && this.takesClaude(agent) ? agent.queue : []
  },

  takesClaude(this: Office, agent: LiveAgent): boolean {
    return this.routable(agent) || this.ownRuntime(agent) === CLAUDE
  },

  /** How many pieces of work another way to pay for Claude would start at once. */
  countAtLimit(this: Office): number {
    const turns = [...this.agents.values()].flatMap(agent => this.turnsAtLimit(agent))
    return this.cardsAtLimit().length + new Set(turns.map(item => item.taskId ?? item)).size
  },
}
