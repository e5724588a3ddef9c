/**
 * Work that waits for the person's plan while they connect an API key or a cloud account, which somebody else may pay for.
 * What they leave waiting goes on with the plan, or where they say so.
 */
import { CLAUDE } from '../../../shared/accounts/plans'
import type { BoardCard } from '../../../shared/board/board'
import type { AccountPause } from '../../../shared/planning/autopilot'
import { usesPlanRoute } from '../../accounts/connection'
import type { LiveAgent, Park, QueueItem } from '../agents/liveAgent'
import type { Office } from '../office'

const LEFT: Park = {
  reason: 'usage-limit',
  question: 'Waits for your Claude plan. Carry on starts it now.',
  options: ['Carry on'],
  plan: CLAUDE,
  forPlan: true,
}

export const leftForPlanMethods = {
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

  /** All that waits for a limit now stays for the plan, whatever else Claude is paid by meanwhile. */
  leaveForPlan(this: Office): void {
    const turns = new Map([...this.agents.values()].map(agent => [agent, this.turnsAtLimit(agent)]))
    for (const { id, needsInput } of this.cardsAtLimit()) {
      if (needsInput) this.saveCard({ id, needsInput: { ...LEFT, since: needsInput.since } })
    }
    const queued = new Set([...turns.values()].flatMap(items => items.map(({ taskId }) => taskId)))
    this.parkQueued(taskId => queued.has(taskId), LEFT)
    for (const [agent, items] of turns) {
      const left = items.filter(item => agent.queue.includes(item))
      for (const item of left) this.changeItem(agent, item, { forPlan: true })
      const text = 'This waits for your Claude plan. Write again to have it answered now.'
      this.noteWait(
        agent,
        agent.queue.filter(({ forPlan, source }) => forPlan && source === 'user'),
        text,
      )
    }
    const { account } = this.state.autopilot
    if (account?.resumeAt) this.saveRun({ account: { ...account, forPlan: true } })
    this.persist()
  },

  /** The person has this project's work go on all the same. */
  takeUpLeft(this: Office): void {
    for (const { id, needsInput } of this.board.list) {
      if (needsInput?.forPlan) this.saveCard({ id, needsInput: { ...needsInput, forPlan: undefined } })
    }
    for (const agent of this.agents.values()) {
      for (const item of agent.queue) if (item.forPlan) this.changeItem(agent, item, { forPlan: undefined })
    }
  },

  /** The turns that an agent may run. What the person writes has those before it go on as well. */
  openTurns(this: Office, { queue }: LiveAgent): readonly QueueItem[] {
    const lastAsked = queue.findLastIndex(item => item.source === 'user' && !item.forPlan)
    return queue.filter((item, place) => place < lastAsked || !isLeft(item))
  },

  /** Whether cards here were left waiting, so that no others start in their place by themselves. */
  hasLeftCards(this: Office): boolean {
    return !usesPlanRoute() && this.board.list.some(({ needsInput }) => needsInput?.forPlan)
  },
}

/** Whether something stays where it is as long as Claude isn't paid by the plan. */
export const isLeft = (waiting: Pick<AccountPause, 'forPlan'> | undefined): boolean =>
  waiting?.forPlan === true && !usesPlanRoute()
