/** What the person does with an agent's queue: another order, a task first, one taken out, Stop and Clear. */
import { defaultEffortFor } from '../../../shared/accounts/effort'
import { CLAUDE } from '../../../shared/accounts/plans'
import { pauseResumePrompt } from '../../../shared/chat/turnNotes'
import { isActiveTask, type Task } from '../../../shared/tasks/tasks'
import type { LiveAgent, QueueItem } from '../agents/liveAgent'
import type { Office } from '../office'

/** A task that waits for its turn, with its turns and the rest of the queue. */
type Queued = {
  readonly agent: LiveAgent
  readonly task: Task
  readonly items: readonly QueueItem[]
  readonly others: readonly QueueItem[]
}

export const queueControlMethods = {
  /** Puts a queued task before another one, or last. */
  reorderTask(this: Office, taskId: string, beforeTaskId: string | undefined): void {
    const queued = this.queuedTask(taskId)
    if (!queued?.items.length || beforeTaskId === taskId) return
    const { agent, items, others } = queued
    const at = beforeTaskId ? others.findIndex(item => item.taskId === beforeTaskId) : -1
    agent.queue = others.toSpliced(at < 0 ? others.length : at, 0, ...items)
    this.refreshQueue(agent)
    this.persist()
  },

  /** Runs a queued task before all others. One that runs now pauses for it, and goes on after. */
  promoteTask(this: Office, taskId: string): void {
    const queued = this.queuedTask(taskId)
    if (!queued?.items.length) return
    const { agent, task, items, others } = queued
    const running = this.taskById(agent.turn?.taskId)
    // One that is about to ask the person something ends by itself.
    const pauses = running?.status === 'running' && !agent.pendingPark
    const resume: readonly QueueItem[] = pauses
      ? [{ prompt: pauseResumePrompt(running.title), source: 'task', taskId: running.id }]
      : []
    agent.queue = [...items, ...resume, ...others]
    if (pauses) {
      agent.pausing = running.id
      this.updateTask(running, { status: 'queued', paused: true })
      const text = `Paused “${running.title}” to run “${task.title}” first; it picks up again after.`
      this.addMessage(agent.info.id, { kind: 'note', tone: 'info', text })
      agent.abort?.abort()
    }
    this.refreshQueue(agent)
    this.persist()
    if (!agent.running) void this.drain(agent)
  },

  /**
   * Takes a task out before it starts. Its card goes to Backlog, since a running sprint would start it again in To do.
   */
  removeQueuedTask(this: Office, taskId: string): void {
    const queued = this.queuedTask(taskId)
    if (!queued || queued.task.paused || queued.agent.turn?.taskId === taskId) return
    const { agent, task, items, others } = queued
    // One that is still being made ready has no turn yet.
    if (!items.length && !this.gettingReady().has(taskId)) return
    agent.queue = [...others]
    this.updateTask(task, { status: 'declined', result: 'Removed from the queue before it started.' })
    this.refreshQueue(agent)
    const card = this.cardForTask(taskId)
    if (card) {
      const { id, waiting, needsInput, column } = card
      if (waiting || needsInput) this.saveCard({ id, waiting: undefined, needsInput: undefined })
      if (column !== 'backlog') this.moveCard(id, 'backlog')
    }
    const where = card ? ' Its card is in Backlog.' : ''
    const text = `Removed “${card?.title ?? task.title}” from the queue; it won't run.${where}`
    this.addMessage(agent.info.id, { kind: 'note', tone: 'info', text })
    this.refreshWaiting(task.agentId)
    this.pumpSoon()
  },

  queuedTask(this: Office, taskId: string): Queued | undefined {
    const task = this.taskById(taskId)
    const agent = this.agents.get(task?.agentId ?? '')
    if (task?.status !== 'queued' || !agent) return undefined
    const isOfTask = (item: QueueItem): boolean => item.taskId === taskId
    return {
      agent,
      task,
      items: agent.queue.filter(isOfTask),
      others: agent.queue.filter(item => !isOfTask(item)),
    }
  },

  /** Stops an agent's turn. What is queued behind it still runs. */
  stop(this: Office, agentId: string): void {
    const agent = this.mustGet(agentId)
    if (!agent.running) this.skipQuestions(agentId)
    // One that goes on after a restart shows as under way while the plans are still being read.
    const isBeginning = agent.running && !agent.abort
    const resumed = isBeginning ? agent.queue.find(({ resumes }) => resumes) : undefined
    if (resumed) {
      agent.queue = agent.queue.filter(item => item !== resumed)
      this.setStatus(agent, 'idle')
      this.endStoppedTurn({ agentId, taskId: resumed.taskId })
      return this.refreshQueue(agent)
    }
    agent.abort?.abort()
    this.markStopped(agentId)
  },

  /** Stops an agent's turn and all that it was still to do. */
  halt(this: Office, agentId: string): void {
    const agent = this.mustGet(agentId)
    const queued = agent.queue.flatMap(({ taskId }) => taskId ?? [])
    this.dropQueue(agent)
    for (const id of new Set([...queued, ...this.gettingReady()])) {
      const task = this.taskById(id)
      if (task?.agentId !== agentId || !isActiveTask(task.status)) continue
      this.updateTask(task, { status: 'failed', endedBy: 'person', result: 'Stopped before it started.' })
    }
    this.refreshQueue(agent)
    this.persist()
    agent.abort?.abort()
  },

  /** Halts every agent: the project leaves the app. */
  stopAll(this: Office): void {
    for (const agentId of this.agents.keys()) this.halt(agentId)
  },

  /** Empties an agent's chat. It remembers nothing of it. */
  clear(this: Office, agentId: string): void {
    this.halt(agentId)
    this.skipQuestions(agentId)
    this.markStopped(agentId)
    this.forgetUnread(agentId)
    const agent = this.mustGet(agentId)
    if (agent.running) {
      agent.isCleared = true
      agent.quiet ??= { text: '' }
    }
    const forgotten = { sessionId: undefined, context: undefined }
    agent.info = { ...agent.info, ...forgotten }
    this.saveAgent(agentId, { ...forgotten, acp: undefined, clearedAt: Date.now() })
    this.chatOf(agentId).replaceAll([])
    this.olderMessages.set(agentId, false)
    this.log.clear(agentId)
    this.state.shownTasks = [] // The next opening looks again which of them other chats show.
    this.emitSnapshot()
  },

  /** Sets an agent's model; without one, its own or the project's usual one counts again. */
  setModel(this: Office, agentId: string, chosen: string | undefined): void {
    const agent = this.mustGet(agentId)
    const { config, info } = agent
    const usual = config.model ?? this.settings.defaults.model
    const model = chosen?.trim() || undefined
    // An effort that nobody chose follows the model.
    const isUsualEffort = info.effort === defaultEffortFor(info.model ?? usual)
    const followsModel = (config.runtime ?? CLAUDE) === CLAUDE && isUsualEffort
    const effort = followsModel ? defaultEffortFor(model ?? usual) : info.effort
    agent.info = { ...info, model, effort }
    this.saveAgent(agentId, followsModel ? { model, effort } : { model })
    this.emitAgent(agent)
    // A turn that is ending may not take it any more, and the next one starts with it.
    if (model) agent.stream?.setModel(this.capModel(model)).catch(() => undefined)
    const name = model ?? config.model ?? 'the default model'
    const text = `Model set to ${name}. It applies from the next message.`
    this.addMessage(agentId, { kind: 'note', tone: 'info', text })
    // What it was to do may have waited for the other model's limit.
    this.wakeQueues()
  },
}
