/**
 * Which of the person's plans each turn runs on. A task stays on its plan; when that is used up, the task goes on
 * on another one, with a hand-over, and never returns.
 */
import type { PlanState } from '../../../shared/accounts/accounts'
import { familyOf } from '../../../shared/accounts/ladder'
import { asRuntime, CLAUDE, planName, planOut } from '../../../shared/accounts/plans'
import { route, type RoutingJob, TIER_MODELS, tierFor } from '../../../shared/accounts/routing'
import { runtimeLabel } from '../../../shared/accounts/runtimeLabel'
import type { Runner } from '../../../shared/app/projects'
import { clock } from '../../../shared/basics/clock'
import { HOUR } from '../../../shared/basics/durations'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { andList, isAre } from '../../../shared/basics/words'
import { sizeOfDifficulty } from '../../../shared/board/jobs'
import { planHandoff } from '../../../shared/tasks/handoffPrompts'
import type { Task } from '../../../shared/tasks/tasks'
import type { PlansChange } from '../../accounts/plans'
import type { LiveAgent, QueueItem } from '../agents/liveAgent'
import type { Office } from '../office'
import { addedText } from './briefing'

/** After a start it can take a minute until it is known which plans there are. */
const LOOK_AGAIN_MS = 5000

export const routingMethods = {
  // The plans

  /** The program that an agent's turn runs on. */
  runtimeOf(this: Office, agent: LiveAgent): string {
    return agent.routed?.runtime ?? this.ownRuntime(agent)
  },

  /** The program that an agent runs on when the app doesn't choose one. */
  ownRuntime(this: Office, { config }: LiveAgent): string {
    // Only Claude Code runs on a runner; the person's default would work on this computer's folder.
    const followsRunner = this.runner() && !config.fileRuntime && !config.command
    return followsRunner ? CLAUDE : asRuntime(config.runtime)
  },

  /**
   * The other computer that a turn works on; nothing for this one. A card that has a checkout is finished here: the other
   * computer lacks what was done in it, and nothing would land of what is done there.
   */
  runnerFor(this: Office, agent: LiveAgent, item: QueueItem): Runner | undefined {
    return this.workplaceOf(agent, item).wtCard ? undefined : this.runner()
  },

  /** Why an agent's program can't work where a turn does; nothing when it can. */
  cantRunThere(this: Office, agent: LiveAgent, item: QueueItem): string | undefined {
    const [runner, runtime] = [this.runnerFor(agent, item), this.runtimeOf(agent)]
    if (!runner || runtime === CLAUDE) return undefined
    const { name, command } = agent.config
    return `${name} runs on ${runtimeLabel(runtime, command)}, which can't run on ${runner.host}, where this project's agents work. Have ${name} run on Claude in the agent's settings.`
  },

  /** Whether the app chooses the plan of an agent's turns; nobody chose a program or a model for it. */
  routable(this: Office, agent: LiveAgent): boolean {
    return this.reviewRoutable(agent) && !agent.config.builtIn
  },

  /** The same for reviews, where the built-in checker counts like any agent. */
  reviewRoutable(this: Office, { config, info }: LiveAgent): boolean {
    const { fileRuntime, command, model } = config
    const chosen = [fileRuntime, command, model, info.model, this.settings.defaults.model]
    return this.plans !== undefined && !chosen.some(Boolean)
  },

  /**
   * The signed-in plans that can work on this project. Each is out at least as long as this project found it to be:
   * used up, or refusing every model.
   */
  planStatesNow(this: Office, now: Timestamp = Date.now()): readonly PlanState[] {
    const usable = this.plans?.list().filter(({ runtime }) => runtime === CLAUDE || !this.runner())
    return (usable ?? []).map(plan => {
      const { runtime } = plan
      const outUntil = Math.max(this.planOutUntil(runtime, now), this.unusablePlans.get(runtime) ?? 0)
      return outUntil > now ? { ...plan, outUntil } : plan
    })
  },

  /** Until when a plan is used up; 0 when it isn't. */
  planOutUntil(this: Office, runtime: string, now: Timestamp = Date.now()): Timestamp {
    const plan = this.plans?.list().find(state => state.runtime === runtime)
    const until = Math.max(plan?.outUntil ?? 0, this.limitUntil.get(runtime) ?? 0)
    return until > now ? until : 0
  },

  /** Whether no plan can take work. */
  allPlansOut(this: Office, now: Timestamp = Date.now()): boolean {
    const plans = this.planStatesNow(now)
    return plans.length
      ? plans.every(plan => planOut(plan, now))
      : [...this.limitUntil.values()].some(until => until > now)
  },

  /** When the first plan that is out comes back; 0 when none is out. */
  firstBack(this: Office, now: Timestamp = Date.now()): Timestamp {
    const plans = this.planStatesNow(now)
    const times = plans.length ? plans.map(({ outUntil = 0 }) => outUntil) : [...this.limitUntil.values()]
    const ahead = times.filter(until => until > now)
    return ahead.length ? Math.min(...ahead) : 0
  },

  /** Why no plan takes a turn that would run on this one: "Your plans are used up". */
  whyWaits(this: Office, runtime: string, now: Timestamp = Date.now()): string {
    if (!this.allPlansOut(now)) {
      if (this.isUntried(runtime)) return `${this.whoAnswers(runtime)}'s answers keep breaking off`
      return this.unreached.has(runtime)
        ? `${this.whoAnswers(runtime)} doesn't answer`
        : `${planName(runtime)} is used up`
    }
    const [usedUp, refusing] = [true, false].map(isUsedUp =>
      this.planStatesNow(now).flatMap(plan =>
        this.planOutUntil(plan.runtime, now) > 0 === isUsedUp ? planName(plan.runtime) : [],
      ),
    )
    if (!refusing?.length) return 'Your plans are used up'
    const refuse = `${andList(refusing)} couldn't take work on your plan`
    return usedUp?.length ? `${andList(usedUp)} ${isAre(usedUp)} used up, and ${refuse}` : refuse
  },

  // The choice for a turn

  jobOf(this: Office, agent: LiveAgent, task: Task | undefined): RoutingJob {
    const card = this.cardForTask(task?.id)
    const exclude = task?.planExclude
    const isManager = this.isLead(agent)
    return {
      kind: task?.kind ?? card?.kind ?? 'work',
      size: task?.size ?? card?.size ?? sizeOfDifficulty(task?.difficulty ?? card?.difficulty) ?? 'routine',
      ...(isManager && { isManager }),
      ...(exclude?.length && { exclude }),
      ...(!task && !isManager && { prefer: agent.lastPlan }),
    }
  },

  /**
   * Chooses the plan for the next turn in an agent's queue. Gives nothing when it can run now, or else until when no
   * plan can take it.
   */
  routeTurn(this: Office, agent: LiveAgent, item: QueueItem): Timestamp | undefined {
    const now = Date.now()
    const plans = this.planStatesNow(now)
    const task = this.taskById(item.taskId)
    agent.routed = undefined
    // Once moved to another plan, a task wouldn't return.
    const isMissing = task?.plan !== undefined && !plans.some(({ runtime }) => runtime === task.plan)
    if (isMissing && this.plans?.isRead() === false) return now + LOOK_AGAIN_MS
    if (item.reviewCardId && plans.length && this.reviewRoutable(agent)) {
      return this.routeReview(agent, item.reviewCardId, plans)
    }
    if (!plans.length || item.quiet || item.reviewCardId || !this.routable(agent)) {
      return this.planOutUntil(this.runtimeOf(agent), now) || undefined
    }
    const job = this.jobOf(agent, task)
    const before = plans.find(plan => plan.runtime === task?.plan)
    const stays = before && !planOut(before, now) && !job.exclude?.includes(before.runtime)
    const choice = stays ? before : route(job, plans, now)
    if ('wait' in choice && choice.wait) return this.waitForPlan(agent, item, plans)
    const { runtime } = choice
    agent.routed = { runtime, ...TIER_MODELS[runtime]?.[tierFor(job)] }
    if (!task || task.plan === runtime) return undefined
    if (task.plan) this.moveJob(agent, task, item, runtime)
    this.updateTask(this.taskById(task.id) ?? task, { plan: runtime })
    return undefined
  },

  /**
   * How long a turn waits that no plan takes: until the first comes back that may take it. A task that has moved off
   * every plan there is may use them all again after an hour.
   */
  waitForPlan(
    this: Office,
    agent: LiveAgent,
    item: QueueItem,
    plans: readonly PlanState[],
  ): Timestamp | undefined {
    const now = Date.now()
    const task = this.taskById(item.taskId)
    const open = plans.filter(({ runtime }) => !task?.planExclude?.includes(runtime))
    if (!task || open.length) return Math.min(...open.map(({ outUntil = now + HOUR }) => outUntil))
    const strandedUntil = this.strandedUntil.get(task.id) ?? now + HOUR
    this.strandedUntil.set(task.id, strandedUntil)
    if (strandedUntil > now) return strandedUntil
    this.strandedUntil.delete(task.id)
    this.updateTask(task, { planExclude: undefined })
    return this.routeTurn(agent, item)
  },

  /** Reviews get a strong model, and another plan than the one that did the work where there is a choice. */
  routeReview(
    this: Office,
    agent: LiveAgent,
    cardId: string,
    plans: readonly PlanState[],
  ): Timestamp | undefined {
    const now = Date.now()
    const card = this.board.get(cardId)
    const task = this.taskById(card?.taskId) ?? this.taskById(this.board.get(card?.parentId)?.taskId)
    const worker = task?.plan ?? task?.donePlan
    const { prefer: _, ...job } = this.jobOf(agent, undefined)
    const review: RoutingJob = { ...job, kind: 'review', size: 'hard', avoidRuntime: worker }
    const choice = route(review, plans, now)
    if (choice.wait) return choice.until ?? now + HOUR
    const { runtime, model, effort } = choice
    const sameModel = runtime === CLAUDE && asRuntime(worker) === CLAUDE && this.workedWith(task, model)
    agent.routed = { runtime, model, effort: sameModel ? 'high' : effort }
    return undefined
  },

  /** Whether a task's work on Claude was done by a model of the same family. */
  workedWith(this: Office, task: Task | undefined, model: string | undefined): boolean {
    const agent = this.agents.get(task?.agentId ?? '')
    const tier = agent && tierFor(this.jobOf(agent, task))
    const used = task?.escalation?.model ?? (tier && TIER_MODELS[CLAUDE]?.[tier].model)
    return familyOf(used) !== undefined && familyOf(used) === familyOf(model)
  },

  // A plan that runs out

  /** The job goes on on another plan: its agent there is told what there is to know, and the chat says so. */
  moveJob(this: Office, agent: LiveAgent, task: Task, item: QueueItem, to: string): void {
    const { plan: from = CLAUDE, planExclude = [], title } = task
    const isConnected = this.planStatesNow().some(({ runtime }) => runtime === from)
    const card = this.cardForTask(task.id)
    const lastReply = this.lastReply(task.agentId)
    const changedFiles = this.changedBy(task.id) ?? []
    const handoff = planHandoff({
      title: card?.title ?? title,
      brief: this.fullBrief(task),
      changedFiles,
      lastReply,
    })
    const prompt = [handoff, addedText(task.added), item.prompt].filter(Boolean).join('\n\n')
    this.changeItem(agent, item, { prompt, fresh: true })
    this.updateTask(task, {
      // One that the person disconnected may take the task again some day.
      ...(isConnected && { planExclude: [...new Set([...planExclude, from])] }),
      // The steps of the model ladder are Claude's.
      ...(to !== CLAUDE && { escalation: undefined }),
    })
    const text = `${this.whyMoved(from, isConnected)}, so I carried on using ${planName(to)}.`
    this.addMessage(task.agentId, { kind: 'note', tone: 'info', text })
  },

  whyMoved(this: Office, plan: string, isConnected: boolean): string {
    const now = Date.now()
    if ((this.unusablePlans.get(plan) ?? 0) > now) {
      return `${planName(plan)} couldn't take this job on your plan`
    }
    const until = this.planOutUntil(plan, now)
    if (until) return `${planName(plan)} is used up until ${clock(until)}`
    return isConnected
      ? `${planName(plan)} is used up for now`
      : `Your team doesn't work on ${planName(plan)} any more`
  },

  /** The plan that refused every model is left out for an hour. Gives whether another one takes the turn. */
  retryElsewhere(this: Office, agent: LiveAgent, item: QueueItem, refused: string): boolean {
    const now = Date.now()
    this.unusablePlans.set(refused, now + HOUR)
    this.scheduleLimitReset()
    const plans = this.planStatesNow(now)
    if (!plans.length || !this.routable(agent)) return false
    const choice = route(this.jobOf(agent, this.taskById(item.taskId)), plans, now)
    if (choice.wait || choice.runtime === refused) return false
    if (item.taskId) this.carryOnWith(agent, item.taskId)
    else agent.queue.unshift(item)
    return true
  },

  /** The plan that would take over an agent's turn; nothing when there is none. */
  nextPlanFor(
    this: Office,
    agent: LiveAgent,
    taskId: string | undefined,
    without: string,
  ): string | undefined {
    const task = this.taskById(taskId)
    const plans = this.planStatesNow()
    if (!this.routable(agent)) {
      // Somebody may have chosen another program for it since its turn began.
      const own = this.ownRuntime(agent)
      return agent.config.builtIn || own === without || this.planOutUntil(own) ? undefined : own
    }
    if (!plans.length) return undefined
    const job = this.jobOf(agent, task)
    const choice = route({ ...job, exclude: [...(job.exclude ?? []), without] }, plans, Date.now())
    return choice.wait ? undefined : choice.runtime
  },

  /** Goes on with a task whose plan is used up, when another plan can take it. */
  carryOnElsewhere(this: Office, agent: LiveAgent, taskId: string, usedUp: string): boolean {
    const isPossible = this.nextPlanFor(agent, taskId, usedUp) !== undefined
    if (isPossible) this.carryOnWith(agent, taskId)
    return isPossible
  },

  carryOnWith(this: Office, agent: LiveAgent, taskId: string): void {
    const task = this.taskById(taskId)
    if (task) this.updateTask(task, { status: 'queued' })
    const prompt = 'Carry on from where it stopped.'
    agent.queue.unshift({ prompt, source: 'task', taskId, fresh: true, purpose: 'handoff' })
    this.refreshQueue(agent)
  },

  // Waiting for a plan

  /** Wakes the queues a moment after a time. Of several times the earliest counts; who still waits says so again. */
  wakeAt(this: Office, time: Timestamp): void {
    if (this.wakeTime !== undefined && this.wakeTime <= time) return
    this.wakeTime = time
    this.scheduleWake()
  },

  scheduleWake(this: Office): void {
    if (this.wakeTime === undefined) return
    this.setTimer('plan back', Math.max(0, this.wakeTime - Date.now()) + 1000, () => {
      this.wakeTime = undefined
      this.wakeQueues()
    })
  },

  /** The person's plans changed: one that is new can take what waits, and so can one that has another account. */
  noticePlans(this: Office, { renewed = [] }: PlansChange = {}): void {
    const signedIn = this.plans?.list().length ?? 0
    const hasMore = signedIn > this.knownPlans
    // What goes on may ask for the plans, and they may have changed again.
    this.knownPlans = signedIn
    for (const runtime of renewed) {
      this.limitUntil.delete(runtime)
      this.unusablePlans.delete(runtime)
    }
    for (const { turn, acp } of this.agents.values()) {
      if (turn && renewed.includes(turn.runtime)) turn.isFormerAccount = true
      if (acp && renewed.some(runtime => acp.key.startsWith(`${runtime}|`))) acp.isFormerAccount = true
    }
    if (renewed.includes(CLAUDE)) this.modelLimitUntil.clear()
    if (hasMore || renewed.length) this.limitReset()
    // What pays for the work decides whether the daily budget counts.
    if (this.shownBudget !== this.budgetBasis()) this.resumeAfterBudget()
  },
}
