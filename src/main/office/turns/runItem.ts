/** One queued turn: what has to be true before it starts, its run, and what follows. */
import { existsSync } from 'node:fs'
import { setTimeout as pause } from 'node:timers/promises'
import { accountProblem } from '../../../shared/accounts/apiErrors'
import { CLAUDE } from '../../../shared/accounts/plans'
import { assertNever } from '../../../shared/basics/assertNever'
import { HOUR } from '../../../shared/basics/durations'
import { messageOf } from '../../../shared/basics/messageOf'
import { isText } from '../../../shared/basics/shapes'
import { isStopPark } from '../../../shared/tasks/budgetStops'
import { outOfTurns } from '../../../shared/tasks/progress'
import { isActiveTask } from '../../../shared/tasks/tasks'
import { connectionProblem } from '../../accounts/claudeProgram'
import type { LiveAgent, Park, QueueItem, TurnResult } from '../agents/liveAgent'
import type { Office } from '../office'
import { SessionGone } from './claude/claudeTurn'
import { type FollowUp, followUps, needsNote, type TurnEnd } from './followUps'

/** How long an agent's first turn waits for the draft of its area note. */
const AREA_NOTE_MS = 30_000

export type RanItem = {
  readonly item: QueueItem
  readonly result: TurnResult
  /** It was stopped, or is still to go on: there is nothing to tell. */
  readonly unanswered: boolean
}

export const runItemMethods = {
  /** Runs a turn that was taken off the queue, and does what follows. Nothing runs for a task that has ended. */
  async runItem(this: Office, agent: LiveAgent, queued: QueueItem): Promise<RanItem | undefined> {
    // Made before anything waits, so that Stop, Clear and closing the project reach the turn at every moment.
    const { signal } = (agent.abort = new AbortController())
    const item = this.beginTask(agent, queued)
    this.refreshQueue(agent)
    if (!item) return undefined
    const runtime = this.runtimeOf(agent)
    // The person, or a pull, may choose another program for the agent meanwhile.
    agent.routed ??= { runtime }
    const rosters = this.rosterCount()
    this.beginTurn(agent, item)
    const result = item.ended
      ? { ok: true, text: item.ended.text }
      : this.keepDone(agent, item, this.limitForTest(agent, item, await this.attempt(agent, item)))
    // What the project's end cut off goes on when it opens again.
    if (this.disposed) return undefined
    let next: QueueItem | undefined
    try {
      next = await this.followUp(agent, item, result)
      // Whoever waits for the reply hears of the turn that goes on elsewhere, not of this one.
      if (next) this.passReplyOn(queued, next)
      else await this.deliver(agent, queued, result)
      // A recommendation that was filed stands in the chat as a proposal.
      if (item.quiet && result.ok && result.text.trim() && rosters === this.rosterCount()) {
        this.addMessage(agent.info.id, { kind: 'assistant', text: result.text })
      }
    } catch (error) {
      this.tellTurnProblem(agent, error)
    }
    agent.lastPlan = runtime
    if (result.ok && !item.ended) this.noteAccountWorks(runtime, agent.info.runStart ?? 0)
    this.endTurn(agent, item)
    return { item, result, unanswered: next !== undefined || (signal.aborted && !result.ok) }
  },

  /** Has the task of a turn go on; gives the turn, or nothing when the task stops here. */
  beginTask(this: Office, agent: LiveAgent, item: QueueItem): QueueItem | undefined {
    const { taskId, reviewCardId } = item
    if (!taskId) {
      const isHeld = reviewCardId && this.holdReviewAtCap(reviewCardId)
      return isHeld ? undefined : this.apartFromChat(agent, item)
    }
    const task = this.taskById(taskId)
    // Stopped, or taken off the queue while it was being prepared.
    if (!task || !isActiveTask(task.status) || this.followAssignee(taskId)) return undefined
    if (item.ended) {
      agent.routed = task.donePlan ? { runtime: task.donePlan } : undefined
      this.updateTask(task, { status: 'running', endedDone: item.ended.isDone })
      return item
    }
    const atCap = this.capPark(taskId)
    if (atCap) {
      this.checkAutopilotCap()
      this.keepUnheard(taskId, [item])
      this.parkInput(taskId, atCap, { quiet: true })
      return undefined
    }
    if (task.status === 'queued' && !task.escalation) this.startStep(agent, task)
    // What the person answered has to be heard first. A turn that was cut off may have used up the task's budget.
    const stop = item.answersCard ? undefined : (this.ownStop(taskId) ?? this.runaway(taskId))
    const park = this.modelLimitOf(agent, item) ?? stop
    if (park?.reason === 'turns' && outOfTurns(task) === 'carry-on') this.carryOn(task, { queue: false })
    else if (park) {
      this.keepUnheard(taskId, [item])
      this.parkInput(taskId, park)
      return undefined
    }
    const whole = this.withUnheard(item)
    if (task.status === 'running') return whole
    if (task.routineId && !task.turnsUsed) this.noteRunBegins(task.routineId)
    const isFresh = task.freshSession ?? !task.turnsUsed
    this.showTask(agent.info.id, taskId)
    this.updateTask(task, {
      status: 'running',
      turnsUsed: task.turnsUsed ?? 0,
      paused: undefined,
      answeredMidTurn: undefined,
      freshSession: undefined,
    })
    return isFresh ? { ...whole, fresh: true } : whole
  },

  /** Shows that the agent works, and notes on disk what a crash would cut off. */
  beginTurn(this: Office, agent: LiveAgent, item: QueueItem): void {
    const { id: agentId } = agent.info
    if (item.waitingMessageId) this.sent(agentId, item.waitingMessageId)
    agent.clarifying = item.clarify
    agent.driver = item.driver
    agent.assigns = item.assigns
    agent.isCleared = undefined
    agent.quiet = item.quiet || item.silent ? { text: '' } : undefined
    if (item.quiet) agent.info = { ...agent.info, recommending: { draft: [] } }
    agent.info = {
      ...agent.info,
      status: 'working',
      runStart: Date.now(),
      reviewing: item.reviewCardId,
    }
    this.emitAgent(agent)
    if (isResumable(item)) this.markInFlight(agentId, item)
  },

  endTurn(this: Office, agent: LiveAgent, item: QueueItem): void {
    this.keepUnread(agent)
    agent.clarifying = undefined
    agent.driver = undefined
    agent.assigns = undefined
    agent.isCleared = undefined
    agent.quiet = undefined
    agent.info = { ...agent.info, runStart: undefined, reviewing: undefined }
    agent.routed = undefined
    agent.refusedPlan = undefined
    agent.hitLimit = undefined
    agent.hitBudget = undefined
    agent.unreached = undefined
    agent.wasKilled = undefined
    agent.added = undefined
    agent.lostDriver = undefined
    agent.pendingPark = undefined
    if (agent.pausing === item.taskId) agent.pausing = undefined
    if (item.quiet) {
      agent.info = { ...agent.info, recommending: undefined }
      this.emitAgent(agent)
    }
    if (isResumable(item)) this.markInFlight(agent.info.id)
  },

  /** Runs a turn to its end, whatever that is. */
  async attempt(this: Office, agent: LiveAgent, item: QueueItem): Promise<TurnResult> {
    const { id: agentId } = agent.info
    const tell = (text: string): void => {
      if (!agent.isCleared) this.addMessage(agentId, { kind: 'note', tone: 'error', text, endsTurn: true })
    }
    const signal = agent.abort?.signal
    const run = async (): Promise<TurnResult> => {
      const lost = this.lostFolder(agent, item)
      if (lost) {
        tell(lost)
        return { ok: false, text: lost }
      }
      const draft = this.ensureAreaNote(agent)
      if (draft) await Promise.race([draft, pause(AREA_NOTE_MS, undefined, { ref: false, signal })])
      signal?.throwIfAborted()
      // Asked before the agent's news is put around the prompt, which a turn that can't start would use up.
      const problem = this.runtimeOf(agent) === CLAUDE ? connectionProblem() : this.cantRunThere(agent, item)
      if (problem) tell(problem)
      return problem ? { ok: false, text: problem } : await this.runWithContext(agent, item)
    }
    /** A limit or a budget ends a turn in the same way as a person. */
    const ended = (result: TurnResult): TurnResult => {
      const isStopped = !result.ok && signal?.aborted && !agent.hitBudget && !agent.hitLimit
      return isStopped ? { ...result, isStopped } : result
    }
    try {
      const result = await this.inCheckout(agent, item, run)
      if (!result.ok && accountProblem(result.text)) this.emit({ type: 'account_refused' })
      // What the person added too late for the reply may have come to nothing after it, and only the turn itself tries again.
      const { unreached } = agent
      if (unreached && (result.ok || !this.triesAgain(agent, item))) tell(unreached.text)
      return ended(result)
    } catch (error) {
      const message = messageOf(error)
      const why: unknown = signal?.reason
      const text = signal?.aborted ? (isText(why) ? why : 'Stopped.') : `Error: ${message}`
      const result = ended({ ok: false, text })
      if (!this.disposed && needsNote(this.howItEnded(agent, item, result))) tell(text)
      return result
    }
  },

  /** A program can't start in a folder that is gone, and the system's words for that blame the program. */
  lostFolder(this: Office, agent: LiveAgent, item: QueueItem): string | undefined {
    if (!this.hasFolder()) return this.whereFolderIs()
    const { cwd } = this.workplaceOf(agent, item)
    return existsSync(cwd)
      ? undefined
      : `The folder ${cwd} isn't there. It may have been moved, renamed or deleted; put it back and try again.`
  },

  async runWithContext(this: Office, agent: LiveAgent, item: QueueItem): Promise<TurnResult> {
    await this.foreseeLanding()
    const run = (whole: QueueItem): Promise<TurnResult> =>
      this.runTurn(agent, this.withContext(agent, whole), whole)
    try {
      return await run(this.withBrief(agent, item))
    } catch (error) {
      if (!(error instanceof SessionGone)) throw error
      return await run(this.withBrief(agent, { ...item, fresh: true }))
    }
  },

  /** For trying out a plan that runs out: the first good turn of each task then counts as stopped by its limit. */
  limitForTest(this: Office, agent: LiveAgent, { taskId }: QueueItem, result: TurnResult): TurnResult {
    const runtime = this.runtimeOf(agent)
    if (!taskId || !result.ok || this.plans?.testMode(runtime) !== 'limit') return result
    if (this.testLimited.has(taskId)) return result
    this.testLimited.add(taskId)
    this.hitUsageLimit(Date.now() + HOUR, runtime)
    return { ok: false, text: 'Usage limit reached (test).' }
  },

  /**
   * Once an agent has said that its card is done, a failure or a limit costs only its report. The card would be done, and
   * paid for, all over again.
   */
  keepDone(this: Office, agent: LiveAgent, { taskId }: QueueItem, result: TurnResult): TurnResult {
    const { pendingPark, abort, info, hitBudget } = agent
    const isStopped = abort?.signal.aborted && !hitBudget
    const isCutOff = !pendingPark || pendingPark.reason === 'turns' || pendingPark.reason === 'budget'
    if (result.ok || isStopped || !isCutOff || !this.taskById(taskId)?.endedDone) return result
    agent.pendingPark = undefined
    const last = this.chatOf(info.id).list.findLast(({ kind }) => kind === 'assistant' || kind === 'tool')
    const report = last?.kind === 'assistant' && last.text
    return { ok: true, text: report || `Done, but the report on it didn't come through: ${result.text}` }
  },

  howItEnded(this: Office, agent: LiveAgent, item: QueueItem, { ok }: TurnResult): TurnEnd {
    const { taskId } = item
    const task = this.taskById(taskId)
    const unreached = this.triesAgain(agent, item)
    const [refused, waits] = [agent.refusedPlan, this.waitsForLimit(agent, item)]
    if (!task) return { ok, refused, unreached, waits }
    const { status, answeredMidTurn } = task
    return {
      ok,
      refused,
      unreached,
      task: {
        paused: agent.pausing === taskId,
        parked: status === 'waiting' || status === 'input' || (status === 'queued' && !!answeredMidTurn),
        park: agent.pendingPark,
        limited: (this.limitUntil.get(this.runtimeOf(agent)) ?? 0) > Date.now(),
      },
    }
  },

  /** Does what follows a turn. Gives the queued turn that goes on with it on another plan, if one does. */
  async followUp(
    this: Office,
    agent: LiveAgent,
    item: QueueItem,
    result: TurnResult,
  ): Promise<QueueItem | undefined> {
    const task = this.taskById(item.taskId)
    if (task && result.ok && this.planStatesNow().length > 1) {
      this.updateTask(task, { donePlan: this.runtimeOf(agent) })
    }
    for (const step of followUps(this.howItEnded(agent, item, result))) {
      if (!(await this.takeFollowUp(step, agent, item, result))) continue
      const goesOn = step !== 'park' && step !== 'wait for files' && step !== 'finish'
      return goesOn ? agent.queue[0] : undefined
    }
    return undefined
  },

  /** Gives whether the step settles what becomes of the turn. */
  async takeFollowUp(
    this: Office,
    step: FollowUp,
    agent: LiveAgent,
    item: QueueItem,
    result: TurnResult,
  ): Promise<boolean> {
    const { taskId = '' } = item
    const runtime = this.runtimeOf(agent)
    switch (step) {
      case 'retry elsewhere': {
        const goesOn = this.retryElsewhere(agent, item, agent.refusedPlan ?? runtime)
        const text = result.text.replace(/^Error:\s*/, '')
        if (!goesOn) this.addMessage(agent.info.id, { kind: 'note', tone: 'error', text, endsTurn: true })
        return goesOn
      }
      case 'try later':
        this.tryLater(agent, item)
        return true
      case 'wait for a plan':
        this.putBack(agent, item)
        return true
      case 'carry on elsewhere':
        return this.carryOnElsewhere(agent, taskId, runtime)
      case 'park':
        await this.parkAfterTurn(agent, taskId, agent.pendingPark ?? this.limitPark(runtime))
        return true
      case 'wait for files':
        return this.claimPark(taskId)
      case 'finish':
        await this.finishTask(taskId, result)
        return true
      default:
        return assertNever(step)
    }
  },

  /** Stops a task whose turn has ended. A check-in counts as part of that turn, so Stop reaches it. */
  async parkAfterTurn(this: Office, { abort }: LiveAgent, taskId: string, due: Park): Promise<void> {
    const task = this.taskById(taskId)
    const park = (isStopPark(due) && this.ownStop(taskId)) || due
    if (isStopPark(park)) {
      this.parkInput(taskId, park, { quiet: true })
      // The person may have raised the budget since the turn began.
      return this.resumeAfterBudget()
    }
    if (!task || park.reason !== 'turns' || outOfTurns(task) !== 'check-in') {
      return this.parkInput(taskId, park)
    }
    // The app itself ends the turns of some programs that way.
    await this.checkIn(task, park, { stop: abort?.signal.aborted ? undefined : abort?.signal })
  },

  /** Hands a turn's reply to whoever asked for it. */
  async deliver(this: Office, agent: LiveAgent, item: QueueItem, result: TurnResult): Promise<void> {
    const { id: agentId } = agent.info
    const text = result.ok ? result.text.trim() : ''
    if (item.reviewCardId) {
      this.finishReview(item.reviewCardId, agent, result)
      this.soon(() => this.pumpAutopilot())
    }
    if (item.replyTo && text) {
      // The team has the project's files elsewhere.
      const reply = text.replaceAll(`${this.folder}/`, '')
      this.emit({ type: 'chat_reply', agentId, channelId: item.replyTo, text: reply })
    }
    this.tellWaiter(item, result)
  },

  /** Tells the code that waits for a turn how it ended, or that it will never run. */
  tellWaiter(this: Office, item: QueueItem, result: TurnResult): void {
    const done = this.turnDone.get(item)
    this.turnDone.delete(item)
    try {
      done?.(result)
    } catch (error) {
      console.error('After a turn', error)
    }
  },

  rosterCount(this: Office): number {
    return this.state.proposals.filter(({ kind }) => kind === 'roster').length
  },

  /** Something went wrong around a turn. The agent goes on with the next one. */
  tellTurnProblem(this: Office, agent: LiveAgent, error: unknown): void {
    console.error(`Around a turn of ${agent.info.name}`, error)
    const text = `Something went wrong after this turn: ${messageOf(error)}`
    if (!this.disposed) this.addMessage(agent.info.id, { kind: 'note', tone: 'error', text })
  },
}

/**
 * Whether a turn goes on after a crash. The app asks again for what it wanted for itself, and nobody knows then
 * whether a teammate may still drive the agent.
 */
const isResumable = ({ quiet, reviewCardId, source, driver }: QueueItem): boolean =>
  !quiet && !reviewCardId && !driver && source !== 'system'
