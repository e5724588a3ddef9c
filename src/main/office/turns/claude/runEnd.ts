/** The end of a run on Claude Code: what it cost, what it means, and what the session says of itself. */
import { setTimeout as pause } from 'node:timers/promises'
import type { McpServerStatus, ModelInfo, Query, SDKResultMessage } from '@anthropic-ai/claude-agent-sdk'
import type { ClaudeModel } from '../../../../shared/accounts/accounts'
import { CLAUDE } from '../../../../shared/accounts/plans'
import type { Connector, ContextUse } from '../../../../shared/agents/agents'
import { planLimits } from '../../../accounts/claudeLimits'
import { hasPlanLimits } from '../../../accounts/connection'
import type { LiveAgent, TurnResult } from '../../agents/liveAgent'
import type { Office } from '../../office'
import { endingOf, type Run } from './turnResult'

/** How long a session has for each of its answers on itself. */
const ANSWER_MS = 5000

export const runEndMethods = {
  /** Charges a run that ended and shows what went wrong. Gives its result, unless it was stopped. */
  endRun(this: Office, agent: LiveAgent, message: SDKResultMessage): TurnResult | undefined {
    const { id: agentId } = agent.info
    this.emit({ type: 'delta_clear', agentId })
    // Charging forgets the run's answers. A run that only hears of a command from before doesn't ask the model.
    const wasHeard = Boolean(agent.turn?.answers?.size)
    const isEmpty = message.num_turns > 0 && !wasHeard && !agent.turn?.calls.size
    this.chargeRun(agent, message)
    // The error that Claude Code then reports is the stop itself.
    if (message.is_error && agent.abort?.signal.aborted) return undefined

    const ending = endingOf(message, { ...this.runOf(agent), isEmpty })
    const { result, note, park, limit, isUnreached, isIntercepted, isBudgetUsed } = ending
    if (park) agent.pendingPark = park
    if (isBudgetUsed) this.waitForBudget(agent)
    const answered = agent.turn?.answered
    if (isUnreached) agent.unreached = { wasHeard, answered, text: result.text, isIntercepted }
    else {
      if (wasHeard) agent.unreached = undefined
      this.noteReached(CLAUDE)
    }
    if (note && !isUnreached)
      this.addMessage(agentId, { kind: 'note', tone: 'error', text: note, endsTurn: true })
    if (limit) this.endAtLimit(agent, limit, CLAUDE, result.text)
    return result
  },

  runOf(this: Office, { turn }: LiveAgent): Run {
    const { apiError, limit, taskId, said, capUsd = 0, capOf: of } = turn ?? {}
    const { maxTurns, budget } = this.settings
    return {
      apiError,
      limit,
      said,
      // A task's budget is that of all its turns.
      budget: of && { usd: of === 'task' ? budget.perTaskUsd : capUsd, of },
      ...(taskId && { task: { maxTurns } }),
    }
  },

  /** Asks a session how full it is, what it is connected to, which models it offers, and how much of the plan is used. */
  async refreshStats(this: Office, agent: LiveAgent, stream: Query): Promise<void> {
    const { ownServers, isFormerAccount } = agent.turn ?? {}
    const [use, servers, models = [], commands, usage] = await Promise.all([
      answerOf(stream.getContextUsage({ detail: 'summary' })),
      answerOf(stream.mcpServerStatus()),
      answerOf(stream.supportedModels()),
      answerOf(stream.supportedCommands()),
      hasPlanLimits() && !isFormerAccount
        ? answerOf(stream.usage_EXPERIMENTAL_MAY_CHANGE_DO_NOT_RELY_ON_THIS_API_YET({ skipBehaviors: true }))
        : undefined,
    ])
    if (models.length || usage) {
      const limits = usage && planLimits(usage)
      this.emit({
        type: 'account',
        account: { ...(models.length && { models: models.map(claudeModel) }), ...(limits && { limits }) },
      })
    }
    const lastActiveAt = Date.now()
    const context = use ? contextOf(use, lastActiveAt) : agent.info.context
    const connectors = servers
      ? servers.filter(({ name }) => !ownServers?.has(name)).map(connectorOf)
      : agent.info.connectors
    const addedCommands = commands
      ? commands.flatMap(({ name, builtin }) => (builtin ? [] : name))
      : agent.info.addedCommands
    const facts = { context, connectors, addedCommands, lastActiveAt }
    agent.info = { ...agent.info, ...facts }
    this.saveAgent(agent.info.id, facts)
    this.emitAgent(agent)
  },
}

/** An answer that fails or takes too long is done without. */
const answerOf = <Answer>(answer: Promise<Answer>): Promise<Answer | undefined> =>
  Promise.race([answer.catch(() => undefined), pause(ANSWER_MS, undefined, { ref: false })])

const claudeModel = (model: ModelInfo): ClaudeModel => ({
  value: model.value,
  resolvedModel: model.resolvedModel,
  displayName: model.displayName,
  description: model.description,
  efforts: model.supportsEffort ? model.supportedEffortLevels : [],
})

const connectorOf = ({ name, status, error }: McpServerStatus): Connector => ({ name, status, error })

type SessionContext = Awaited<ReturnType<Query['getContextUsage']>>

const contextOf = (
  { model, totalTokens, maxTokens, percentage, categories }: SessionContext,
  at: number,
): ContextUse => ({
  model,
  totalTokens,
  maxTokens,
  percentage,
  categories: categories.map(({ id, name, tokens, color, kind }) => ({ id, name, tokens, color, kind })),
  at,
})
