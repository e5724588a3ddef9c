/** Tasks: how one is made, started and changed, and what its change does to its card. */
import { MINUTE } from '../../../shared/basics/durations'
import { messageOf } from '../../../shared/basics/messageOf'
import { newId } from '../../../shared/basics/newId'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { isPerson } from '../../../shared/board/people'
import type { BoardCard } from '../../../shared/board/board'
import type { BriefSections, JobTraits } from '../../../shared/board/jobs'
import { needsOutcome } from '../../../shared/tasks/needs'
import { columnForTask, isActiveTask, isDraft, type Task, type TaskStatus } from '../../../shared/tasks/tasks'
import { isUnderWay, wasStopped } from '../../../shared/tasks/taskStates'
import type { Office } from '../office'

/** What a task is made from. */
type NewTask = BriefSections &
  JobTraits &
  Pick<Task, 'agentId' | 'title' | 'brief' | 'fromId' | 'after' | 'suggest' | 'cardId'>

export const tasksMethods = {
  /**
   * Makes a draft that waits for the person's choice, unless the project approves work by itself. Nobody is told of a
   * `quiet` one, which was planned in the background.
   */
  createTask(this: Office, work: NewTask, { quiet = false } = {}): Task {
    const { agentId, fromId, title, after, cardId } = work
    const now = Date.now()
    const task: Task = {
      ...work,
      id: newId(),
      after: after?.length ? after : undefined,
      status: 'proposed',
      createdAt: now,
      updatedAt: now,
    }
    const { id } = task
    this.state.tasks.put(task)
    this.emit({ type: 'task', task })
    this.saveTasks()
    this.noteJobKind(task)
    const card = this.board.get(cardId)
    if (card) this.linkDraft(card, id)
    const from = fromId ?? this.leadId
    if (!quiet) this.addMessage(from, { kind: 'task', taskId: id })
    if (this.settings.autoApproveTasks) {
      this.soon(() => this.approveByItself(id))
    } else if (!quiet) {
      const text = `Task for ${this.nameOf(agentId)}: ${title}`
      this.emit({ type: 'attention', agentId: from, reason: 'needs_you', text, key: `task:${id}` })
    }
    return task
  },

  /** The project approves a draft for the person. What they said to put off goes on the board instead. */
  approveByItself(this: Office, taskId: string): void {
    if (this.taskById(taskId)?.suggest === 'backlog') this.cardTask(taskId, 'backlog')
    else this.decideTask({ taskId, approve: true, joinSprint: true })
  },

  /** Has a card point at a draft, or at none. That is no edit of the card, so its time of change stays. */
  linkDraft(this: Office, card: BoardCard, taskId: string | undefined): void {
    const linked = { ...card, taskId }
    this.board.put(linked)
    this.push({ card: linked })
    this.saveBoard(new Set([card.id]))
  },

  /** Queues an approved task for its agent. */
  startTask(this: Office, task: Task): void {
    const { id, agentId } = task
    if (!this.agents.has(agentId)) return
    this.updateTask(task, { status: 'queued' })
    // Under a later heading, what its agent still does for another card would look like this one's.
    if (!this.agents.get(agentId)?.running) this.showTask(agentId, id)
    this.saveTasks()
    void this.prepareAndEnqueue(task)
  },

  /** Puts a task into its agent's chat, as the heading of its work. */
  showTask(this: Office, agentId: string, taskId: string): void {
    const isShown = this.chatOf(agentId).list.some(
      message => message.kind === 'task' && message.taskId === taskId,
    )
    if (!isShown) this.addMessage(agentId, { kind: 'task', taskId })
  },

  /**
   * Has the tasks on disk as soon as the step that made or started some is over. The agent that asked for it hears at
   * once that it is done, and wouldn't do it again after a kill.
   */
  saveTasks(this: Office): void {
    this.persist()
    this.soonOnce('save the tasks', () => this.saveLive())
  },

  /**
   * Gives a task that has never run to the agent whom its card names by now, or ends it where a person or a teammate's agent
   * does the card, or where it was taken off its agent; gives whether it was another's. Work that has begun stays with its
   * agent, until a person takes it over.
   */
  followAssignee(this: Office, taskId: string | undefined, isReassigned = false): boolean {
    const task = this.taskById(taskId)
    const card = this.cardForTask(taskId)
    const agentId = card?.assignee ?? ''
    if (!task || task.agentId === agentId) return false
    if (task.turnsUsed !== undefined || !YET_TO_RUN.has(task.status)) {
      if (!card || !isReassigned || !isPerson(agentId)) return false
      if (isUnderWay(task)) this.takeFromAgent(card, task)
      // What is finished is theirs to look at. A check that fails would have its agent go on.
      else this.endReview(card.id)
      return true
    }
    const isOthers = isPerson(agentId) || (card && this.isTeammatesToDo(card)) || (isReassigned && !agentId)
    if (card && task.status !== 'proposed' && isOthers) {
      this.takeFromAgent(card, task)
      return true
    }
    if (!this.agents.has(agentId)) return false
    this.dropTurns(task)
    this.updateTask(task, { agentId, queuePos: undefined })
    if (task.status === 'queued') this.startTask({ ...task, agentId })
    else for (const id of [task.agentId, agentId]) this.refreshWaiting(id)
    return true
  },

  /**
   * Gets ready where a task works, which can take minutes, and queues its first turn, or the one that the prompt is for.
   * With `here`, the person chose to start on the branch that the project is on. A task that was stopped or started anew
   * meanwhile isn't queued.
   */
  async prepareAndEnqueue(
    this: Office,
    { id }: Pick<Task, 'id'>,
    { here = false, prompt }: { readonly here?: boolean; readonly prompt?: string } = {},
  ): Promise<void> {
    const start = Symbol(id)
    this.preparing.set(id, start)
    const wanted = (): Task | undefined => {
      const task = this.taskById(id)
      return !this.disposed && this.preparing.get(id) === start && task?.status === 'queued'
        ? task
        : undefined
    }
    try {
      await this.settled
      if (this.waitsForFolder(id, () => this.prepareAndEnqueue({ id }, { here, prompt }))) return
      if (this.isShared()) {
        await this.settleRuns()
        if (!wanted()) return
      }
      // Otherwise the card asks the person about the branch.
      if (!here && !(await this.toWorkBranch(id))) return
      const problem = wanted() && (await this.ensureWorktree(id))
      const task = wanted()
      const agent = this.agents.get(task?.agentId ?? '')
      if (!task || !agent) return
      if (problem) this.addMessage(agent.info.id, { kind: 'note', tone: 'error', text: problem })
      this.enqueue(agent, { prompt: prompt ?? this.firstPrompt(task), source: 'task', taskId: id })
    } catch (error) {
      console.error(`Couldn't get a task of ${this.projectName} ready`, error)
      const text = `Couldn't start: ${messageOf(error)}`
      if (wanted()) await this.finishTask(id, { ok: false, text })
    } finally {
      if (this.preparing.get(id) === start) this.preparing.delete(id)
    }
  },

  /** The tasks that are being made ready for a turn, or wait with that for the project's folder. */
  gettingReady(this: Office): ReadonlySet<string> {
    return new Set([...this.preparing.keys(), ...this.afterFolder.keys()])
  },

  /** Changes a task, and has its card follow. Nothing else changes a task's status. */
  updateTask(this: Office, { id }: Pick<Task, 'id'>, patch: Partial<Task>): void {
    const before = this.taskById(id)
    if (!before) return
    const { status } = patch
    const task: Task = {
      ...before,
      ...patch,
      ...(status && status !== 'running' && { step: undefined }),
      ...(status && {
        waitsFor: undefined,
        keptWhy: undefined,
        endedBy: status === 'failed' ? (patch.endedBy ?? 'itself') : undefined,
      }),
      updatedAt: Date.now(),
    }
    this.state.tasks.put(task)
    if (status && status !== before.status) this.statusOutcome(task)
    // Checks of its work that still run count for nothing now.
    if (status && status !== 'running') this.checking.get(id)?.abort()
    if (status && status !== 'input') {
      this.resolveNeeds(id, needsOutcome(task, undefined) ?? 'No longer needed')
    }
    // One that stops running makes room, unless it only waits for its next turn.
    if (status && isActiveTask(before.status) && !isActiveTask(status)) {
      this.freeWaiting()
      this.endRefusals()
    } else if (status) this.queueWaitCheck()
    if (isUnderWay(before) && !isUnderWay(task)) {
      // It stayed only for this.
      if (this.agents.get(task.agentId)?.isAway) this.soonOnce('take in the team', () => this.takeInTeam())
      this.pumpSoon()
    }
    this.emit({ type: 'task', task })
    this.persist()
    const card = status && this.cardForTask(id)
    if (card) this.followTask(card, status, before.status)
  },

  /** Counts the time that a task's card is worked on, and puts the card where its new status belongs. */
  followTask(this: Office, card: BoardCard, status: TaskStatus, before: TaskStatus): void {
    const task = this.taskById(card.taskId)
    const isStopped = status === 'failed' && task !== undefined && wasStopped(task)
    // That of a teammate's earlier run stays: their computer may not have heard of it yet.
    const stoppedRun = isStopped ? task.id : card.stoppedRun === card.taskId ? undefined : card.stoppedRun
    // Work that is checked first is in Review already.
    const timed = this.withReport({ ...withRunTime(card, status, before), stoppedRun })
    this.board.put(timed)
    if (isActiveTask(status) || status === 'waiting') {
      this.mayAssign(card.id, false)
      this.releaseCards([card.id])
      // Whatever had kept it from starting is over, whoever started it.
      if (card.blocked) this.saveCard({ id: card.id, blocked: undefined })
    }
    const column = columnFor(timed, status, this.state.worktrees.has(card.id))
    if (column === card.column) this.saveBoard()
    else this.moveCard(card.id, column)
    // A run that waited for the person is going again, however they started its card.
    if (isActiveTask(status) && !isActiveTask(before) && this.isInRun(card.id)) this.pumpSoon()
    // Those that ran in its task have to run alone.
    if (status === 'failed' || status === 'declined') this.settleBundle(card, false)
    this.refreshOutcome(card)
  },
}

const YET_TO_RUN: ReadonlySet<TaskStatus> = new Set(['proposed', 'queued', 'waiting', 'input'])

/** The statuses that end a run's time. While a card waits for the person, the time goes on. */
const STOPS_CLOCK: ReadonlySet<TaskStatus> = new Set(['done', 'failed', 'waiting', 'queued'])

const withRunTime = (card: BoardCard, status: TaskStatus, before: TaskStatus): BoardCard => {
  const { startedAt, review } = card
  if (status === 'running') {
    return {
      ...card,
      startedAt: before === 'running' ? startedAt : Date.now(),
      // The work changes again.
      review: review?.verdict === 'pass' ? undefined : review,
    }
  }
  return STOPS_CLOCK.has(status) ? withTimeUntil(card, Date.now()) : card
}

/** A card with the time until then counted, if it was being worked on. */
export const withTimeUntil = (card: BoardCard, at: Timestamp): BoardCard => {
  const { startedAt, actual } = card
  if (!startedAt) return card
  // The clock may have been set back meanwhile.
  const minutes = (actual?.minutes ?? 0) + Math.max(0, at - startedAt) / MINUTE
  return { ...card, startedAt: undefined, actual: { ...actual, usd: actual?.usd ?? 0, minutes } }
}

const columnFor = (
  { column, waiting }: BoardCard,
  status: TaskStatus,
  isOnBranch: boolean,
): BoardCard['column'] => {
  if (isDraft(status)) return column
  const next = status === 'waiting' && waiting?.kind === 'after' ? 'todo' : columnForTask(status)
  // Finished work stays finished once it has landed, and what the person put off stays put off until it starts.
  const stays =
    (column === 'done' && next === 'review' && !isOnBranch) || (column === 'backlog' && next === 'todo')
  return stays ? column : next
}
