/** What turns cost: each is recorded once, and counts for its agent, the day, its task and its card. */
import type { SDKResultMessage } from '@anthropic-ai/claude-agent-sdk'
import type { Tokens } from '../../../shared/accounts/costs'
import { addTokens, NO_TOKENS } from '../../../shared/accounts/pricing'
import type { DayTokens } from '../../../shared/chat/work'
import { reportedCost } from '../../accounts/metering'
import { countFrom, sessionUsageOf, tokensOf, type SessionTotals } from '../../accounts/sessionTotals'
import { recordUsage, type MeteredCall } from '../../accounts/usageLog'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'
import { putLatest } from '../state/latest'

/** How many sessions' totals are kept. */
const MOST_SESSIONS = 200

export const chargingMethods = {
  /** Charges a run on Claude Code that ended, and counts its model turns for its task. */
  chargeRun(this: Office, agent: LiveAgent, message: SDKResultMessage): void {
    const tokens = dayTokens(tokensOf(message.usage))
    this.countTokens(tokens)
    this.charge(agent, this.turnCost(agent, message), tokens)
    const task = this.taskById(agent.turn?.taskId)
    if (task) this.updateTask(task, { turnsUsed: (task.turnsUsed ?? 0) + (message.num_turns || 1) })
  },

  /** Charges what a run had used when its program ended without a word on it. */
  chargeLostRun(this: Office, agent: LiveAgent): void {
    const cost = agent.turn?.meter?.unanswered()
    if (!cost) return
    recordUsage({ ...this.turnFacts(agent), ...this.turnCard(agent), runtime: 'claude', ...cost })
    const tokens = dayTokens(cost.lines.map(line => line.tokens).reduce(addTokens, NO_TOKENS))
    this.countTokens(tokens)
    this.charge(agent, cost.usd, tokens)
  },

  /** Counts a turn's dollars and tokens for everything that adds them up. */
  charge(this: Office, agent: LiveAgent, usd: number, tokens: DayTokens): void {
    const { id: agentId, name: agentName } = agent.info
    const used = Object.values(tokens).reduce((sum, count) => sum + count, 0)
    if (!usd && !used) return
    if (usd) {
      const costUsd = agent.info.costUsd + usd
      agent.info = { ...agent.info, costUsd }
      this.saveAgent(agentId, { costUsd })
      this.emitAgent(agent)
      this.countSpend(usd)
    }
    this.emit({ type: 'usage', agentId, agentName, costUsd: usd, tokens: used })

    const task = this.taskById(agent.turn?.taskId)
    if (task) {
      this.updateTask(task, { costUsd: (task.costUsd ?? 0) + usd, tokens: (task.tokens ?? 0) + used })
    }
    const card = this.board.get(agent.turn?.cardId) ?? this.cardForTask(task?.id)
    if (!card || !usd) return
    const { minutes = 0, usd: before = 0 } = card.actual ?? {}
    this.board.put({ ...card, actual: { minutes, usd: before + usd } })
    this.checkAutopilotCap()
    this.saveBoard()
    this.checkSprintBudget(card.id)
  },

  /** The dollars of a run on Claude Code, which are recorded with it. */
  turnCost(this: Office, agent: LiveAgent, message: SDKResultMessage): number {
    const base = this.sessionBase(message)
    const reported = reportedCost(Math.max(0, message.total_cost_usd - base.usd))
    const cost = agent.turn?.meter?.result(message, base) ?? reported
    recordUsage({ ...this.turnFacts(agent, message), ...this.turnCard(agent), runtime: 'claude', ...cost })
    return cost.usd
  },

  /**
   * The session's totals at its last result, from which this one counts. They are kept across restarts, since a
   * session that goes on later starts with the totals that it had.
   */
  sessionBase(this: Office, message: SDKResultMessage): SessionTotals {
    const { sessionUsage } = this.state
    const { session_id: id } = message
    const now = sessionUsageOf(message)
    const base = countFrom(sessionUsage.get(id), now)
    putLatest(sessionUsage, id, now, MOST_SESSIONS)
    this.persist()
    return base
  },

  /** Sets all that was counted of the project's costs on this computer to zero. Minutes stay. */
  resetCosts(this: Office): void {
    for (const agent of this.agents.values()) {
      agent.info = { ...agent.info, costUsd: 0 }
      this.saveAgent(agent.info.id, { costUsd: 0 })
      this.emitAgent(agent)
    }
    this.state.spend.clear()
    this.state.tokens.clear()
    this.emit({ type: 'spend', today: 0 })
    this.emit({ type: 'tokens', today: this.tokensToday() })
    for (const task of this.state.tasks.list) {
      if (!task.costUsd && !task.tokens) continue
      this.updateTask(task, { costUsd: undefined, tokens: undefined, budgetFrom: undefined })
    }
    for (const card of this.board.list) {
      if (card.actual?.usd) this.board.put({ ...card, actual: { ...card.actual, usd: 0 } })
    }
    this.sprints = this.sprints.map(sprint => ({ ...sprint, burndown: [], warned: undefined }))
    this.saveBoard()
    this.saveSprints()
    this.persist()
  },

  /** What the cost log keeps of an agent's turn, whatever it runs on. */
  turnFacts(
    this: Office,
    { info, turn }: LiveAgent,
    message?: SDKResultMessage,
  ): Omit<MeteredCall, 'lines' | 'usd'> {
    return {
      kind: 'turn',
      what: info.name,
      agentId: info.id,
      project: this.projectName,
      purpose: turn?.purpose ?? 'chat',
      taskId: turn?.taskId,
      model: turn?.model,
      effort: turn?.effort,
      step: turn?.step,
      turns: message?.num_turns,
      durationMs: message?.duration_ms ?? (turn && Date.now() - turn.startedAt),
    }
  },

  /** The card that an agent's turn works on or reviews. */
  turnCard(this: Office, { turn }: LiveAgent): Pick<MeteredCall, 'projectId' | 'cardId'> {
    return { projectId: this.projectId, cardId: turn?.cardId ?? this.cardForTask(turn?.taskId)?.id }
  },
}

const dayTokens = ({ cacheWrite5m, cacheWrite1h, ...tokens }: Tokens): DayTokens => ({
  ...tokens,
  cacheWrite: cacheWrite5m + cacheWrite1h,
})
