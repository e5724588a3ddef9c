/** What waits for a plan's limit. All of it would start at once on an API key or a cloud account, which somebody has to pay. */
import { CLAUDE } from '../../../shared/accounts/plans'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'

export const atLimitMethods = {
  /** How many pieces of work another way to pay for Claude would start at once. */
  countAtLimit(this: Office): number {
    const onClaude = [...this.agents.values()].filter(
      agent => this.routable(agent) || this.ownRuntime(agent) === CLAUDE,
    )
    const cards = this.board.list.filter(({ taskId, needsInput }) => {
      const agentId = this.taskById(taskId)?.agentId
      return needsInput?.reason === 'usage-limit' && onClaude.some(({ info }) => info.id === agentId)
    })
    const isOut = (agent: LiveAgent): boolean =>
      this.routable(agent) ? this.allPlansOut() : this.planOutUntil(CLAUDE) > 0
    const turns = onClaude.filter(isOut).flatMap(({ queue }) => queue)
    return cards.length + new Set(turns.map(item => item.taskId ?? item)).size
  },
}
