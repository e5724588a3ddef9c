/**
 * What a project spends, and the budgets that stop its work: one a day and one for each task, which the person
 * sets, and for a shared project those that the team's admins set for a month.
 */
import type { Effort } from '../../../shared/accounts/effort'
import { leadDefault } from '../../../shared/accounts/ladder'
import { CLAUDE } from '../../../shared/accounts/plans'
import { dollars } from '../../../shared/basics/dollars'
import { sum } from '../../../shared/basics/lists'
import { localDay, month, today } from '../../../shared/basics/localDay'
import type { TeamBudget } from '../../../shared/channels/officeEvents'
import type { DayTokens } from '../../../shared/chat/work'
import { budgetIsUsed } from '../../../shared/standing/cardNeeds'
import { isStopPark, PAUSED } from '../../../shared/tasks/budgetStops'
import { turnBudget, usesPlanRoute } from '../../accounts/connection'
import { choseUnlimitedUsage, unlimitedUsage } from '../../accounts/devFlags'
import { appView } from '../../basics/appView'
import type { LiveAgent, Park, QueueItem, TurnRecord } from '../agents/liveAgent'
import type { Office } from '../office'
import { isSprintPark } from '../planning/sprints'
import { type Budget, overBudget } from '../turns/claude/turnResult'

/** Why no work can start now. */
export type BudgetStop = {
  /** The person hears of each key once. */
  readonly key: string
  /** A sentence for the chat. */
  readonly text: string
  /** A few words for the notification. */
  readonly short: string
}

/** This month's dollars in a shared project's team: the person's own, and everyone's on the project. */
export type TeamSpend = { readonly person: number; readonly project: number }

/** The share of a team's cap at which the person is warned. */
const WARN_AT = 0.8

/** The least that a turn may spend, so that a task near its budget can still say where it stands. */
const LEAST_USD = 0.01

export const spendMethods = {
  spendToday(this: Office): number {
    return this.state.spend.get(today()) ?? 0
  },

  /** All that was spent here since the costs were last reset, whoever did it. */
  spendInAll(this: Office): number {
    return (this.spentInAll ??= sum([...this.state.spend.values()]))
  },

  /** Counts dollars for a day. They are saved with the caller's next `persist`. */
  countSpend(this: Office, usd: number, day = today()): void {
    this.spentInAll = this.spendInAll() + usd
    this.state.spend.set(day, (this.state.spend.get(day) ?? 0) + usd)
    this.emit({ type: 'spend', today: this.spendToday(), total: this.spentInAll })
  },

  tokensToday(this: Office): DayTokens {
    return this.tokensOn(today())
  },

  tokensOn(this: Office, day: string): DayTokens {
    return this.state.tokens.get(day) ?? { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 }
  },

  /** Counts tokens for a day. They are saved with the caller's next `persist`. */
  countTokens(this: Office, used: Partial<DayTokens>, day = today()): void {
    const { input, output, cacheRead, cacheWrite, unpriced = 0 } = this.tokensOn(day)
    const withoutPrice = unpriced + (used.unpriced ?? 0)
    const counted: DayTokens = {
      input: input + (used.input ?? 0),
      output: output + (used.output ?? 0),
      cacheRead: cacheRead + (used.cacheRead ?? 0),
      cacheWrite: cacheWrite + (used.cacheWrite ?? 0),
      ...(withoutPrice > 0 && { unpriced: withoutPrice }),
    }
    this.state.tokens.set(day, counted)
    this.emit({ type: 'tokens', today: this.tokensToday() })
  },

  /** Whether subscriptions pay for all of the work, so that the daily budget stops nothing. */
  dollarCapOff(this: Office): boolean {
    const plans = this.planStatesNow()
    const hasPlan = usesPlanRoute() || plans.some(({ runtime }) => runtime !== CLAUDE)
    return appView() === 'simple' && hasPlan && !plans.some(({ billed }) => billed)
  },

  /** What decides whether the daily budget shows as used: the day, and whether that budget counts. */
  budgetBasis(this: Office): string {
    return `${today()} ${this.dollarCapOff()}`
  },

  /** What the turns that run have used so far, or of that what counts for a day. Each is charged at its end. */
  spendingNow(this: Office, day?: string): number {
    const turns = [...this.agents.values()].flatMap(({ turn }) => turn ?? [])
    const counts = ({ answeredAt }: TurnRecord): boolean =>
      day === undefined || (answeredAt !== undefined && localDay(answeredAt) === day)
    return sum(turns.map(turn => (counts(turn) ? this.uncharged(turn) : 0)))
  },

  /** Those of the turns that run on some of the cards. No card shows it yet. */
  spendingOn(this: Office, isMeant: (cardId: string) => boolean): number {
    const agents = [...this.agents.values()].filter(agent => isMeant(this.turnCard(agent).cardId ?? ''))
    return sum(agents.map(({ turn }) => (turn ? this.uncharged(turn) : 0)))
  },

  uncharged(this: Office, { meter, acp }: TurnRecord): number {
    if (!acp) return meter?.unchargedUsd ?? 0
    // Its dollars are those of the whole session.
    const { cost = 0, sessionId } = acp
    const before = this.state.sessionUsage.get(sessionId)?.usd ?? 0
    return cost < before ? cost : cost - before
  },

  /** What is left of the daily budget, where one counts. */
  leftToday(this: Office): number {
    const { dailyUsd } = this.settings.budget
    if (!dailyUsd || unlimitedUsage() || this.dollarCapOff()) return Infinity
    return dailyUsd - this.spendToday() - this.spendingNow(today())
  },

  /** The budgets that hold back all work, with what is left of each. The turns that run share that. */
  sharedBudgets(this: Office): readonly { readonly left: number; readonly stop: BudgetStop }[] {
    const { dailyUsd = 0 } = this.settings.budget
    const left = this.leftToday()
    const team = teamCaps(this).map(({ cap, spent, stop }) => ({
      left: cap - spent - this.spendingNow(),
      stop,
    }))
    return left < Infinity ? [{ left, stop: dailyStop(dailyUsd) }, ...team] : team
  },

  /** The budget that keeps all work from starting now, or from going on, if one does. */
  budgetStop(this: Office): BudgetStop | undefined {
    return this.sharedBudgets().find(({ left }) => left <= 0)?.stop
  },

  /**
   * An agent is about to ask its model once more: its turn ends here when it may spend nothing more. Others may have used
   * up the day, or the person has lowered a budget since the turn began.
   */
  keepToBudgets(this: Office, agent: LiveAgent): void {
    const { turn, abort } = agent
    if (!turn || !abort || abort.signal.aborted) return
    const own = this.ownBudget(turn.taskId)
    if (this.budgetStop()) {
      this.waitForBudget(agent)
      abort.abort()
    } else if (own && this.uncharged(turn) >= own.left) {
      const { note, park } = overBudget(own, turn.taskId !== undefined)
      if (park && note) this.addMessage(agent.info.id, { kind: 'note', tone: 'error', text: note })
      agent.pendingPark ??= park
      abort.abort(park ? undefined : note)
    }
  },

  /** An agent's turn ends because a budget is used up that holds back all work. It goes on once there is one again. */
  waitForBudget(this: Office, agent: LiveAgent): void {
    const stop = this.budgetStop()
    if (stop) this.tellBudgetStop(stop)
    agent.hitBudget = true
    if (!agent.turn?.taskId) return
    agent.pendingPark ??= { reason: 'budget', question: stop?.text ?? `${PAUSED}its budget was used.` }
  },

  /** The team server adds it up too, but the next turn may begin before that has answered. */
  countTeamSpend(this: Office, usd: number): void {
    const { teamSpend } = this
    if (!teamSpend) return
    const isUsed = (): boolean => budgetIsUsed({ teamBudget: this.teamBudget() })
    const wasUsed = isUsed()
    this.keepTeamSpend({ person: teamSpend.person + usd, project: teamSpend.project + usd })
    if (isUsed() !== wasUsed) this.emitSnapshot()
  },

  /** What is spent of the team's monthly caps, while there is one that counts. */
  teamBudget(this: Office): TeamBudget | undefined {
    const { teamSpend, workspace } = this
    if (!teamSpend || !teamCaps(this).length) return undefined
    const { personMonthlyUsd, projectMonthlyUsd } = workspace ?? {}
    return {
      ...teamSpend,
      personCap: personMonthlyUsd ?? undefined,
      projectCap: projectMonthlyUsd ?? undefined,
    }
  },

  keepTeamSpend(this: Office, spend: TeamSpend): void {
    this.state.teamSpend = { month: new Date().toISOString().slice(0, 'yyyy-mm'.length), spend }
    this.persist()
  },

  /** Takes this month's figures from the team server. */
  setTeamSpend(this: Office, spend: TeamSpend): void {
    const before = teamCaps(this)
    this.keepTeamSpend(spend)
    const caps = teamCaps(this)
    for (const { cap, spent, stop, whose } of caps) {
      if (spent < cap * WARN_AT || spent >= cap || this.warned.has(stop.key)) continue
      this.warned.add(stop.key)
      const text = `You've used 80% of ${whose} ${dollars(cap)} monthly team budget (${dollars(spent)}).`
      this.addMessage(this.leadId, { kind: 'note', tone: 'info', text })
    }
    // The window shows the figures only beside a cap.
    if (before.length || caps.length) this.emitSnapshot()
    this.resumeAfterBudget()
  },

  /** The most dollars that a turn may spend, and what sets that limit; nothing when there is none. */
  turnCap(this: Office, { taskId }: Partial<QueueItem> = {}): Pick<TurnRecord, 'capUsd' | 'capOf'> {
    const own = this.ownBudget(taskId)
    const left = Math.min(...this.sharedBudgets().map(budget => budget.left))
    if (own && own.left <= left) return { capUsd: own.left, capOf: own.of }
    return left < Infinity ? { capUsd: Math.max(left, LEAST_USD), capOf: 'all' } : {}
  },

  /** What a turn may spend by the connection's settings, or what its task may, whichever leaves it less. */
  ownBudget(this: Office, taskId: string | undefined): (Budget & { readonly left: number }) | undefined {
    if (unlimitedUsage()) return undefined
    const ofTurn = turnBudget() ?? Infinity
    const ofTask = Math.max(this.leftOfTask(taskId), LEAST_USD)
    if (Math.min(ofTurn, ofTask) === Infinity) return undefined
    return ofTurn <= ofTask
      ? { of: 'turn', usd: ofTurn, left: ofTurn }
      : { of: 'task', usd: this.settings.budget.perTaskUsd, left: ofTask }
  },

  /** What is left of a task's own budget, where it has one. */
  leftOfTask(this: Office, taskId: string | undefined): number {
    const { perTaskUsd } = this.settings.budget
    if (!taskId || !(perTaskUsd > 0) || unlimitedUsage()) return Infinity
    const { costUsd = 0, budgetFrom = 0 } = this.taskById(taskId) ?? {}
    return perTaskUsd - costUsd + budgetFrom
  },

  /** With which question a task stops that has used up its own budget. No new day gives it another. */
  ownStop(this: Office, taskId: string): Park | undefined {
    if (this.leftOfTask(taskId) > 0) return undefined
    return overBudget({ of: 'task', usd: this.settings.budget.perTaskUsd }, true).park
  },

  /** Goes on with what a budget held back, unless one still does. Cards over their own budget stay parked. */
  resumeAfterBudget(this: Office): void {
    // Until something is spent, the window would go on showing yesterday's limit as reached.
    if (this.shownBudget !== undefined && this.shownBudget !== this.budgetBasis()) this.emitSnapshot()
    if (this.budgetStop()) return
    const unlimited = unlimitedUsage()
    for (const { id, needsInput } of this.board.list) {
      // A sprint's budget holds whatever the switch says.
      if (needsInput?.reason !== 'budget' || isSprintPark(needsInput)) continue
      if (unlimited || isStopPark(needsInput)) this.answerCard(id, 'Carry on', { byItself: true })
    }
    if (this.state.pausedNote !== undefined) {
      this.pumpSoon()
      // A budget that was raised and is used up again is news.
      this.state.pausedNote = undefined
      this.persist()
    }
    const { status, pausedAtCap } = this.state.autopilot
    if (unlimited && status === 'paused' && pausedAtCap) this.pauseAutopilot(false)
    for (const agent of this.agents.values()) {
      if (!agent.pausedForBudget) continue
      agent.pausedForBudget = undefined
      if (agent.queue.length && !agent.running) void this.drain(agent)
    }
  },

  /** What the sessions run on in which the app has the lead plan: never whatever the account would pick. */
  leadModel(this: Office): { readonly model?: string | undefined; readonly effort?: Effort | undefined } {
    const { config, info } = this.mustGet(this.leadId)
    const { defaults } = this.settings
    const model = info.model ?? config.model ?? defaults.model
    const usual = leadDefault({ ...config, model })
    return {
      model: this.capModel(model ?? usual?.model),
      effort: info.effort ?? defaults.effort ?? usual?.effort,
    }
  },
}

const dailyStop = (cap: number): BudgetStop => {
  const key = `day:${today()}`
  return appView() === 'simple'
    ? {
        key,
        text: `${PAUSED}the team has done enough for today. It carries on tomorrow.`,
        short: 'Done for today',
      }
    : {
        key,
        text: `${PAUSED}today's ${dollars(cap)} budget is used. Raise it in project settings or wait until tomorrow.`,
        short: "Today's budget is used",
      }
}

type TeamCap = {
  readonly cap: number
  readonly spent: number
  readonly whose: string
  /** What stops the work once the cap is reached. */
  readonly stop: BudgetStop
}

/** The caps that the team has set for this month, the person's own first. One of 0 dollars stops everything. */
const teamCaps = ({ workspace, teamSpend }: Office): readonly TeamCap[] => {
  if (!workspace || !teamSpend || choseUnlimitedUsage()) return []
  const teamCap = (
    scope: keyof TeamSpend,
    cap: number | null | undefined,
    words: Pick<TeamCap, 'whose'> & Pick<BudgetStop, 'short'> & { readonly used: (cap: string) => string },
  ): readonly TeamCap[] => {
    if (typeof cap !== 'number') return []
    const { whose, short, used } = words
    const text =
      appView() === 'simple'
        ? `${PAUSED}this month's team budget is used. Work goes on next month, or once a team admin raises it.`
        : `${PAUSED}${used(dollars(cap))}. A team admin can raise it in Workspace rules; it resets next month.`
    return [{ cap, spent: teamSpend[scope], whose, stop: { key: `${scope}:${month()}`, text, short } }]
  }
  return [
    ...teamCap('person', workspace.personMonthlyUsd, {
      whose: 'your',
      used: cap => `you've used your ${cap} monthly budget for this team`,
      short: 'Your monthly budget is used',
    }),
    ...teamCap('project', workspace.projectMonthlyUsd, {
      whose: "this project's",
      used: cap => `this project has used its ${cap} monthly budget across the team`,
      short: "Project's monthly budget is used",
    }),
  ]
}
