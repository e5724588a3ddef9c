/** Each agent's queue of turns, and the loop that runs them one at a time. */
import { clock } from '../../../shared/basics/clock'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { ownMoment } from '../../runtimes/pacing'
import type { LiveAgent, QueueItem } from '../agents/liveAgent'
import type { Office } from '../office'
import type { BudgetStop } from '../spend/spend'
import type { RanItem } from './runItem'

export const queueMethods = {
  /** Queues a turn, and starts the agent when it is idle. */
  enqueue(this: Office, agent: LiveAgent, item: QueueItem): void {
    if (this.disposed) return
    agent.queue.push(item)
    const task = this.taskById(item.taskId)
    // Its agent is at something else by now.
    if (task?.status === 'running' && agent.turn?.taskId !== task.id) {
      this.updateTask(task, { status: 'queued' })
    }
    this.refreshQueue(agent)
    // What the person said has to be heard even after a restart.
    this.persist()
    if (!agent.running) void this.drain(agent)
  },

  /** Queues a turn ahead of all others. The one under way ends first. */
  enqueueNext(this: Office, agent: LiveAgent, item: QueueItem): void {
    if (this.disposed) return
    agent.queue.unshift(item)
    this.refreshQueue(agent)
    this.persist()
    if (!agent.running) void this.drain(agent)
  },

  /** Numbers an agent's queued tasks. Whoever changes which tasks a queue holds calls this. */
  refreshQueue(this: Office, agent: LiveAgent): void {
    this.watchWait(agent)
    const waiting = [...new Set(agent.queue.flatMap(({ taskId }) => taskId ?? []))]
    for (const task of this.state.tasks.list) {
      if (task.agentId !== agent.config.id) continue
      const place = task.status === 'queued' ? waiting.indexOf(task.id) + 1 : 0
      // Only the next one waits for a plan. Those behind it wait for their agent, as all do that is at work.
      const waitsFor = place > 1 || agent.abort ? undefined : task.waitsFor
      if (place === (task.queuePos ?? 0) && waitsFor === task.waitsFor) continue
      const placed = { ...task, queuePos: place || undefined, waitsFor }
      this.state.tasks.put(placed)
      this.emit({ type: 'task', task: placed })
      this.persist()
    }
  },

  /** Empties an agent's queue. Whoever waits for one of its turns hears that it won't run. */
  dropQueue(this: Office, agent: LiveAgent): void {
    const stopped = { ok: false, text: 'Stopped.' }
    for (const item of agent.queue.splice(0)) {
      const { reviewCardId } = item
      this.tellWaiter(item, stopped)
      // Afterwards, so that a project that closes keeps its reviews for its next opening.
      if (reviewCardId) this.soon(() => this.finishReview(reviewCardId, agent, stopped))
    }
  },

  /**
   * Takes out what a teammate said to an agent and hasn't been heard yet. With `why`, their turn under way ends too, in
   * these words.
   */
  dropDriven(this: Office, agentId: string, driver: string, why?: string): void {
    const agent = this.agents.get(agentId)
    if (!agent) return
    // Only who started a turn adds to it.
    if (agent.driver === driver) {
      agent.turn?.input?.dropUnread()
      agent.lostDriver = true
      if (why !== undefined) agent.abort?.abort(why)
    }
    this.takeOff(agent, item => item.driver === driver)
  },

  /** Takes out what the app asks of a manager by itself, and the owner has left the Focused view since. */
  dropUnasked(this: Office, agent: LiveAgent): void {
    const { seenAt: now } = this.state.drive
    this.takeOff(agent, ({ seenAt }) => seenAt !== undefined && seenAt !== now)
  },

  /** Takes some turns off an agent's queue. Whoever waits for one hears that it won't run. */
  takeOff(this: Office, agent: LiveAgent, isMeant: (item: QueueItem) => boolean): void {
    const dropped = agent.queue.filter(isMeant)
    agent.queue = agent.queue.filter(item => !dropped.includes(item))
    for (const item of dropped) this.tellWaiter(item, { ok: false, text: 'Stopped.' })
  },

  /** Changes a queued turn. Whoever waits for its reply gets that of the changed one. */
  changeItem(this: Office, agent: LiveAgent, item: QueueItem, patch: Partial<QueueItem>): void {
    const changed = { ...item, ...patch }
    agent.queue.splice(agent.queue.indexOf(item), 1, changed)
    this.passReplyOn(item, changed)
  },

  /** Has whoever waits for one turn's reply get another's. */
  passReplyOn(this: Office, from: QueueItem, to: QueueItem): void {
    const done = this.turnDone.get(from)
    if (done) this.turnDone.set(to, done)
  },

  /** Starts every idle agent that has something to do. */
  wakeQueues(this: Office): void {
    for (const agent of this.agents.values()) if (agent.queue.length && !agent.running) void this.drain(agent)
  },

  /** Says when the project's first agent starts to work and when none does any more. */
  noteBusy(this: Office): void {
    const busy = !this.idle()
    if (busy === this.wasBusy) return
    this.wasBusy = busy
    this.emit({ type: 'busy', busy })
  },

  /** Runs an agent's queued turns until none is left or something holds them back. Nobody waits for it. */
  async drain(this: Office, agent: LiveAgent): Promise<void> {
    agent.running = true
    this.noteBusy()
    let last: RanItem | undefined
    try {
      // What one project knows, such as a plan that is used up, holds in all of them.
      await this.settled
      // Looked at without a wait before the end, or a turn that is queued just then would stay behind.
      while (agent.queue.length) {
        const item = await this.nextItem(agent)
        if (!item) break
        last = (await this.runItem(agent, item)) ?? last
        this.passTryOn(agent)
      }
    } catch (error) {
      this.tellTurnProblem(agent, error)
    }
    this.rest(agent, last)
  },

  /** Takes the next turn that can run now off the queue. */
  async nextItem(this: Office, agent: LiveAgent): Promise<QueueItem | undefined> {
    const mayStart = (): boolean => !this.disposed && !this.held && !agent.hasLeft && agent.queue.length > 0
    // What was known of the plans before does, too.
    if (mayStart()) await this.plans?.refresh().catch(() => undefined)
    await ownMoment()
    // Where the folder was renamed, the office that has opened there by now has this queue.
    this.seekFolder()
    this.dropUnasked(agent)
    if (!mayStart()) return undefined
    // It needs no model any more, so neither a budget nor a plan holds it back.
    const ended = agent.queue.findIndex(item => item.ended)
    if (ended >= 0) return agent.queue.splice(ended, 1)[0]
    if (this.stopForBudget(agent)) return undefined
    return this.hasFolder() ? this.readyItem(agent) : this.turnWithoutFolder(agent)
  },

  /** Whether a spending limit holds everything back. */
  stopForBudget(this: Office, agent: LiveAgent): boolean {
    const stop = this.budgetStop()
    if (!stop) return false
    const isNews = stop.key !== this.state.pausedNote
    this.tellBudgetStop(stop)
    const asked = agent.queue.filter(isAsked)
    // The lead's chat has just said so.
    if (isNews && agent.info.id === this.leadId) agent.waitNoted = asked
    else this.noteWait(agent, asked, stop.text)
    agent.pausedForBudget = true
    this.parkQueued(() => true, stop.text)
    return true
  },

  /** The person hears of each stop once. */
  tellBudgetStop(this: Office, { key, text, short }: BudgetStop): void {
    if (key === this.state.pausedNote) return
    this.state.pausedNote = key
    this.persist()
    this.tell(text, 'error')
    this.callPerson(short)
  },

  /**
   * Takes the first turn off the queue, on the plan that was chosen for it. When that one has to wait, for a new
   * hire's start or for its plan or model, the first turn without a task goes ahead that needn't.
   */
  readyItem(this: Office, agent: LiveAgent): QueueItem | undefined {
    const [head] = agent.queue
    const chats = agent.queue.filter(({ taskId }) => !taskId)
    const isHeld = head?.taskId !== undefined && this.startHolds(agent)
    const waits: Timestamp[] = []
    for (const item of new Set(isHeld ? chats : [head, ...chats])) {
      if (!item) continue
      const place = agent.queue.indexOf(item)
      // A task on a model that is used up waits on its card instead, so that those behind it can run.
      const until =
        this.routeTurn(agent, item) ??
        (item.taskId ? undefined : this.modelLimitOf(agent, item)?.resumeAt) ??
        this.unreachedUntil(agent, item)
      // Routing may have put a changed turn in its place.
      if (until === undefined) return agent.queue.splice(place, 1)[0]
      waits.push(until)
      if (item.taskId) this.showWait(item.taskId, this.runtimeOf(agent), until)
    }
    if (head?.taskId && isHeld && !chats.length) this.noteStartWait(agent, head.taskId)
    // What waits for the person's own try has no time.
    const until = Math.min(...waits)
    if (until < Infinity) this.waitUntil(agent, until, chats.filter(isAsked))
    return undefined
  },

  /** Goes on when a plan comes back. */
  waitUntil(this: Office, agent: LiveAgent, until: Timestamp, asked: readonly QueueItem[]): void {
    this.wakeAt(until)
    const why = this.whyWaits(this.runtimeOf(agent))
    this.noteWait(agent, asked, `${why}, so this waits until ${clock(until)}. It goes on by itself then.`)
  },

  /** Has the task that is next say what it waits for. */
  showWait(this: Office, taskId: string, runtime: string, until: Timestamp): void {
    const task = this.taskById(taskId)
    const plan = task?.plan ?? runtime
    // After a start, it may only wait until the plans were looked at.
    if (!task || !(this.allPlansOut() || this.planOutUntil(plan) || this.unreached.has(plan))) return
    const how = until < Infinity ? `until ${clock(until)}` : 'for your message'
    const waitsFor = `${this.whyWaits(plan)}: waits ${how}`
    if (task.waitsFor !== waitsFor) this.updateTask(task, { waitsFor })
  },

  /** Tells a person who waits for answers why there are none yet, once for each. */
  noteWait(this: Office, agent: LiveAgent, asked: readonly QueueItem[], text: string): void {
    if (asked.every(item => agent.waitNoted?.includes(item))) return
    agent.waitNoted = asked
    this.persist()
    this.addMessage(agent.info.id, { kind: 'note', tone: 'error', text })
  },

  /** The agent has nothing more to do, or has to wait. */
  rest(this: Office, agent: LiveAgent, last: RanItem | undefined): void {
    const { id: agentId } = agent.info
    const isLead = agentId === this.leadId
    agent.running = false
    agent.abort = undefined
    if (this.disposed) return
    this.soon(() => this.noteBusy())
    if (agent.hasLeft) {
      this.letGo(agent)
      this.failOrphanedTasks()
      return this.emitSnapshot()
    }
    // It stayed only for this.
    if (agent.isAway) this.soonOnce('take in the team', () => this.takeInTeam())
    agent.info = { ...agent.info, activity: undefined }
    this.setStatus(agent, this.statusNow(agent))
    if (agentId === 'it') this.syncStartTools()
    if (isLead && !agent.queue.length) this.endUnwrittenRetros()
    if (isLead) this.pumpAutopilot()
    const wasAsked = last?.item.source === 'user' || (last?.item.source === 'update' && isLead)
    if (!wasAsked || last.unanswered) return
    // After a failure, the last reply is an earlier one.
    const text = last.result.ok ? (this.lastReply(agentId) ?? '') : last.result.text
    const isReply = last.item.source === 'user'
    this.emit({ type: 'attention', agentId, reason: 'finished', text, ...(isReply && { isReply }) })
  },
}

/** Whether the person waits for what comes of it. */
const isAsked = ({ source, answersCard }: QueueItem): boolean =>
  source === 'user' || answersCard !== undefined
