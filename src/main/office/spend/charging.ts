/** What turns cost: each is recorded once, and counts for its agent, the day, its task and its card. */
import type { SDKResultMessage } from '@anthropic-ai/claude-agent-sdk'
import { type CostLine, lacksPrice, type OfProject, type Tokens } from '../../../shared/accounts/costs'
import { addTokens, NO_TOKENS } from '../../../shared/accounts/pricing'
import { sum } from '../../../shared/basics/lists'
import { localDay } from '../../../shared/basics/localDay'
import type { DayTokens } from '../../../shared/chat/work'
import { isUnderWay } from '../../../shared/tasks/taskStates'
import { acpUsage, type CallCost, reportedCost } from '../../accounts/metering'
import {
  countFrom,
  FRESH,
  type ResultMessage,
  sessionUsageOf,
  tokensOf,
  type SessionTotals,
  withPaid,
} from '../../accounts/sessionTotals'
import { recordUsage, type MeteredCall } from '../../accounts/usageLog'
import type { AcpUsage } from '../../runtimes/acp/protocol'
import type { LiveAgent, TurnRecord } from '../agents/liveAgent'
import type { Office } from '../office'
import { putLatest } from '../state/latest'
import type { AcpRun } from '../turns/acp/liveAcp'

/** How many sessions' totals are kept, beside those that agents go on with. */
const MOST_SESSIONS = 200

/** What a turn has used that isn't charged yet. The project's state has it, in case the app ends before the turn does. */
export type OpenBill = {
  readonly agentId: string
  /** The day that it counts for, as YYYY-MM-DD. */
  readonly day: string
  readonly sessionId?: string | undefined
  /** The session's dollars in all, on another program than Claude Code. */
  readonly sessionUsd?: number | undefined
  /** `chargedOf` that session by then. */
  readonly chargedUsd?: number | undefined
  readonly call: MeteredCall
}

/** The end of a run, as far as it tells what its session has cost. */
type Totals = ResultMessage & Pick<SDKResultMessage, 'session_id'>

/** What a turn counts for, beside its agent. */
type ChargedTo = Partial<Pick<TurnRecord, 'taskId' | 'cardId'>> & { readonly day?: string }

export const chargingMethods = {
  /** Charges a run on Claude Code that ended, and counts its model turns where no answer has shown any. */
  chargeRun(this: Office, agent: LiveAgent, message: SDKResultMessage): void {
    // What it had used is charged as the project closes, or when it opens again.
    if (this.disposed) return
    const { usd, lines } = this.turnCost(agent, message)
    // The run's own count leaves out its helpers, and a run before it that a restart cut off.
    const tokens = dayTokens(lines.length ? tokensIn(lines) : tokensOf(message.usage))
    this.charge(agent, usd, tokens)
    const { turn } = agent
    if (!turn) return
    // Each answer was counted as it came. Claude Code's own figure counts the result of every call as well.
    if (!turn.answers?.size && !message.is_error) this.countModelTurns(turn, message.num_turns || 1)
    turn.answers = undefined
  },

  /** Counts a model turn as soon as its answer comes, since the run may never get to its end. */
  countAnswer(this: Office, turn: TurnRecord, answerId: string): void {
    const answers = (turn.answers ??= new Set())
    if (answers.has(answerId)) return
    answers.add(answerId)
    this.countModelTurns(turn, 1)
    this.persist()
  },

  countModelTurns(this: Office, { taskId }: TurnRecord, count: number): void {
    const task = this.taskById(taskId)
    if (!task || count <= 0) return
    this.updateTask(task, { turnsUsed: (task.turnsUsed ?? 0) + count })
    // From its first one on, a task goes on after a crash and doesn't begin anew.
    if (!task.turnsUsed) this.saveLive()
  },

  /** What an agent's turn has used and no result has been charged for; nothing when that is nothing. */
  openBill(this: Office, agent: LiveAgent): OpenBill | undefined {
    const { turn } = agent
    const cost = turn?.acp ? this.acpCost(agent, turn.acp) : turn?.meter?.uncharged
    if (!turn || !cost?.lines.length) return undefined
    const { sessionId } = turn.acp ?? turn
    const runtime = turn.acp ? 'acp' : 'claude'
    const call = { ...this.turnFacts(agent), ...this.turnCard(agent), runtime, ...cost } as const
    const agentId = agent.info.id
    const day = localDay(turn.answeredAt ?? Date.now())
    return {
      agentId,
      day,
      sessionId,
      sessionUsd: turn.acp?.cost,
      chargedUsd: this.chargedOf(sessionId),
      call,
    }
  },

  /** Charges what a run has used after its last result, such as by a helper that worked on until it was stopped. */
  chargeStopped(this: Office, agent: LiveAgent): void {
    const { sessionId, run, meter } = agent.turn ?? {}
    const { total_cost_usd = 0, model_usage: modelUsage } = run?.totals ?? {}
    if (!sessionId || total_cost_usd <= this.chargedOf(sessionId)) return
    const message: Totals = { type: 'result', session_id: sessionId, total_cost_usd, modelUsage }
    meter?.observe(message)
    const { usd, lines } = this.turnCost(agent, message)
    this.charge(agent, usd, dayTokens(tokensIn(lines)))
  },

  /** Charges what a turn has used, however it ended. */
  chargeRest(this: Office, agent: LiveAgent): void {
    const bill = this.openBill(agent)
    agent.turn?.meter?.unanswered()
    agent.turn?.acp?.usage.splice(0)
    if (bill) this.chargeBill(bill)
  },

  /** A turn's model answers today. What it had used on another day, as before midnight, counts for that one. */
  chargeEarlierDay(this: Office, agent: LiveAgent): void {
    const { turn } = agent
    if (!turn || this.disposed) return
    const now = Date.now()
    if (turn.answeredAt === undefined || localDay(turn.answeredAt) !== localDay(now)) this.chargeRest(agent)
    turn.answeredAt = now
  },

  chargeBill(this: Office, { agentId, day, sessionId, sessionUsd, call }: OpenBill): void {
    recordUsage(call)
    if (sessionId && call.runtime === 'claude') {
      const before = this.state.sessionUsage.get(sessionId) ?? FRESH
      this.keepSessionUsage(sessionId, withPaid(before, call.lines))
    } else if (sessionId && sessionUsd) this.keepSessionUsage(sessionId, { usage: {}, usd: sessionUsd })
    const { usd, lines, taskId, cardId } = call
    const agent = this.agents.get(agentId)
    const isUnpriced = lacksPrice(call)
    if (agent) this.charge(agent, usd, dayTokens(tokensIn(lines)), isUnpriced, { taskId, cardId, day })
    else this.countSpend(usd, day)
    this.persist()
  },

  /**
   * At opening: charges what turns had used when the app ended. An older version that ran since leaves these bills as they
   * are. Where it went on with a session, it has charged all of that.
   */
  chargeCutOff(this: Office): void {
    const { openBills } = this.state
    this.state.openBills = []
    const due = openBills.filter(({ sessionId, chargedUsd }) => {
      return chargedUsd === undefined || chargedUsd === this.chargedOf(sessionId)
    })
    for (const bill of due) this.chargeBill(bill)
  },

  /** What of a session results have been charged for, in dollars. */
  chargedOf(this: Office, sessionId: string | undefined): number {
    return this.state.sessionUsage.get(sessionId ?? '')?.usd ?? 0
  },

  /** A turn on another program. Its dollars are a session's total, as Claude Code's are. */
  acpCost(this: Office, agent: LiveAgent, { sessionId, cost: total, usage }: AcpRun): CallCost {
    const before = this.state.sessionUsage.get(sessionId)?.usd ?? 0
    // A total that went down has started over.
    const reported = total === undefined ? 0 : total - (total < before ? 0 : before)
    const model = this.acpModelName(agent) ?? agent.acp?.sessions.get(sessionId)?.model?.current
    return acpUsage(model, usage.map(acpTokens).reduce(addTokens, NO_TOKENS), reported)
  },

  /**
   * Counts a turn's dollars and tokens for everything that adds them up. What is `unpriced` has cost something, too, but
   * nobody can tell how much.
   */
  charge(
    this: Office,
    agent: LiveAgent,
    usd: number,
    tokens: DayTokens,
    isUnpriced = false,
    { taskId, cardId: ofCard, day }: ChargedTo = agent.turn ?? {},
  ): void {
    const { id: agentId, name: agentName } = agent.info
    const used = sum(Object.values(tokens))
    if (!usd && !used) return
    const unpriced = isUnpriced ? ({ unpriced: true } as const) : {}
    this.countTokens(isUnpriced ? { ...tokens, unpriced: used } : tokens, day)
    if (usd || isUnpriced) {
      const costUsd = agent.info.costUsd + usd
      agent.info = { ...agent.info, costUsd, ...unpriced }
      this.saveAgent(agentId, { costUsd, ...unpriced })
      this.emitAgent(agent)
    }
    if (usd) {
      this.countSpend(usd, day)
      this.countTeamSpend(usd)
    }
    this.emit({ type: 'usage', agentId, agentName, costUsd: usd, tokens: used })

    const task = this.taskById(taskId)
    if (task) {
      const costUsd = (task.costUsd ?? 0) + usd
      this.updateTask(task, { costUsd, tokens: (task.tokens ?? 0) + used, ...unpriced })
    }
    if (!usd && !isUnpriced) return
    // A run that was closed or deleted together with its card's turn costs something to its end.
    const cardId = ofCard ?? this.cardForTask(task?.id)?.id ?? task?.runOf
    const card = this.board.get(cardId)
    if (!card) return this.chargeDeleted(cardId ?? '', usd)
    const { minutes = 0, usd: before = 0 } = card.actual ?? {}
    this.board.put({ ...card, actual: { ...card.actual, minutes, usd: before + usd, ...unpriced } })
    this.checkAutopilotCap()
    this.chargeEndedRun(card.id, usd, agent.turn?.startedAt)
    this.saveBoard()
    this.checkSprintBudget(card.sprintId)
  },

  /** The cost of a run on Claude Code, which is recorded with it. */
  turnCost(this: Office, agent: LiveAgent, message: Totals): CallCost {
    const base = this.sessionBase(message)
    const { total_cost_usd: total = 0 } = message
    const reported = reportedCost(Math.max(0, total - base.usd))
    const cost = agent.turn?.meter?.result(message, base) ?? reported
    recordUsage({ ...this.turnFacts(agent, message), ...this.turnCard(agent), runtime: 'claude', ...cost })
    return cost
  },

  /**
   * The session's totals at its last result, from which this one counts. They are kept across restarts, since a
   * session that goes on later starts with the totals that it had.
   */
  sessionBase(this: Office, message: Totals): SessionTotals {
    const { session_id: id } = message
    const now = sessionUsageOf(message)
    const base = countFrom(this.state.sessionUsage.get(id), now)
    this.keepSessionUsage(id, now)
    this.persist()
    return base
  },

  /** Keeps a session's totals. Of one that an agent still goes on with, all would be charged once more without them. */
  keepSessionUsage(this: Office, sessionId: string, totals: SessionTotals): void {
    const { sessionUsage, agents, worktrees, tasks } = this.state
    const isInUse = (id: string): boolean =>
      [...agents.values()].some(
        agent => agent.sessionId === id || Object.values(agent.acp?.sessions ?? {}).includes(id),
      ) ||
      [...worktrees.values()].some(({ sessions }) => Object.values(sessions).includes(id)) ||
      tasks.list.some(task => task.session === id && isUnderWay(task))
    putLatest(sessionUsage, sessionId, totals, MOST_SESSIONS, isInUse)
  },

  /** Sets all that was counted of the project's costs on this computer to zero. Minutes stay. */
  resetCosts(this: Office): void {
    for (const agent of this.agents.values()) {
      const { unpriced: _, ...info } = agent.info
      agent.info = { ...info, costUsd: 0 }
      this.saveAgent(info.id, { costUsd: 0, unpriced: undefined })
      this.emitAgent(agent)
    }
    this.state.spend.clear()
    this.state.tokens.clear()
    this.spentInAll = 0
    this.emit({ type: 'spend', today: 0, total: 0 })
    this.emit({ type: 'tokens', today: this.tokensToday() })
    for (const task of this.state.tasks.list) {
      if (!task.costUsd && !task.tokens) continue
      const none = { costUsd: undefined, unpriced: undefined, tokens: undefined, budgetFrom: undefined }
      this.updateTask(task, none)
    }
    for (const card of this.board.list) {
      const { unpriced, usd, ...actual } = card.actual ?? {}
      if (usd || unpriced) this.board.put({ ...card, actual: { ...actual, usd: 0 } })
    }
    // Or a run would spend once more, past its cap, what its cards had cost before they joined it.
    this.changeEntries(({ startUsd, earlierUsd }) =>
      startUsd || earlierUsd ? { startUsd: 0, earlierUsd: undefined } : undefined,
    )
    this.sprints = this.sprints.map(sprint => ({
      ...sprint,
      burndown: [],
      warned: undefined,
      paused: undefined,
    }))
    this.saveBoard()
    this.saveSprints()
    this.persist()
    this.resumeAfterBudget()
    this.pumpSprints()
  },

  /** What the cost log keeps of an agent's turn, whatever it runs on. */
  turnFacts(
    this: Office,
    { info, turn }: LiveAgent,
    message?: ResultMessage,
  ): Omit<MeteredCall, 'lines' | 'usd'> {
    return {
      kind: 'turn',
      what: info.name,
      agentId: info.id,
      connection: turn?.payer,
      purpose: turn?.purpose ?? 'chat',
      taskId: turn?.taskId,
      model: turn?.model,
      effort: turn?.effort,
      step: turn?.step,
      turns: message && (turn?.answers?.size || message.num_turns),
      durationMs: message?.duration_ms ?? (turn && Date.now() - turn.startedAt),
    }
  },

  ofProject(this: Office): OfProject {
    return { project: this.projectName, projectId: this.projectId }
  },

  /** The card that an agent's turn works on or reviews. */
  turnCard(this: Office, { turn }: LiveAgent): Pick<MeteredCall, 'project' | 'projectId' | 'cardId'> {
    return { ...this.ofProject(), cardId: turn?.cardId ?? this.cardForTask(turn?.taskId)?.id }
  },
}

const tokensIn = (lines: readonly CostLine[]): Tokens =>
  lines.map(line => line.tokens).reduce(addTokens, NO_TOKENS)

/** What a program's total has beyond the parts that it names, such as thoughts, counts as output. */
const acpTokens = (usage: AcpUsage): Tokens => {
  const { inputTokens: input = 0, outputTokens = 0, totalTokens = 0 } = usage
  const { cachedReadTokens: cacheRead = 0, cachedWriteTokens: cacheWrite5m = 0 } = usage
  const output = Math.max(outputTokens, totalTokens - input - cacheRead - cacheWrite5m)
  return { input, output, cacheRead, cacheWrite5m, cacheWrite1h: 0 }
}

const dayTokens = ({ cacheWrite5m, cacheWrite1h, ...tokens }: Tokens): DayTokens => ({
  ...tokens,
  cacheWrite: cacheWrite5m + cacheWrite1h,
})
