/** Keeping the project's state: what is saved when, and how work goes on that a quit or a crash cut off. */
import { statSync } from 'node:fs'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { type BoardCard, inColumn } from '../../../shared/board/board'
import { RESUME_PROMPT } from '../../../shared/chat/turnNotes'
import { isActiveTask, type Task } from '../../../shared/tasks/tasks'
import { boardFile } from '../../files/project/boardFile'
import { errorCode } from '../../files/replaceFile'
import { hurrySave, liveFile, saveNow, saveSoon, saveTextSoon } from '../../files/store'
import type { QueueItem } from '../agents/liveAgent'
import type { Office } from '../office'
import { STOPPED } from '../tasks/finishing'
import { type InFlightTurn, LIVE_TASK_MS, type LiveState, OPEN, stateJson } from './projectState'

export const savingMethods = {
  /** Has the state saved soon. Whoever changes `state` calls this. */
  persist(this: Office): void {
    if (this.disposed) return
    saveTextSoon(this.stateFile, () => {
      this.state.boardMark = boardFile.markOf(this.folder, this.board.list)
      this.state.repairedBoard = this.hasBroughtCards ? undefined : this.state.boardMark
      return stateJson(this.state)
    })
    saveSoon(liveFile(this.stateFile), () => this.liveState())
  },

  /** Saves the board and the whole state now: after what must not be done a second time, should the app be killed. */
  persistNow(this: Office): void {
    this.persist()
    this.flushBoard()
    hurrySave(this.stateFile)
    hurrySave(liveFile(this.stateFile))
  },

  /** Saves at once what has to survive a crash. A full disk must not end the turn that runs into it. */
  saveLive(this: Office): void {
    if (this.disposed) return
    try {
      saveNow(liveFile(this.stateFile), this.liveState())
      this.saveFailed = false
    } catch (error) {
      console.error(`Couldn't save the state of ${this.projectName}`, error)
      const reason = String(errorCode(error) ?? error)
      if (!this.saveFailed) this.tellProblem(`Work under way can't be saved (${reason}).`)
      this.saveFailed = true
      this.persist()
    }
  },

  /** What the live file holds at this moment. */
  liveState(this: Office): LiveState {
    const { cutOff } = this
    const { inFlight, autopilot, worktrees, tasks } = this.state
    const recent = Date.now() - LIVE_TASK_MS
    const waiting = [...this.agents].flatMap(([agentId, { queue, turn }]) =>
      [...(turn?.input?.unread ?? []), ...queue]
        .filter(item => this.outlasts(item))
        .map(item => ({ agentId, item })),
    )
    return {
      inFlight: [...cutOff.inFlight, ...inFlight],
      waiting: [...cutOff.waiting, ...waiting],
      edits: [...this.state.turns.filter(({ at }) => at >= recent), ...this.editsUnderWay()],
      autopilot,
      worktrees: Object.fromEntries(worktrees),
      tasks: tasks.list.filter(({ status, updatedAt }) => OPEN.has(status) || updatedAt >= recent),
    }
  },

  /**
   * Whether a queued turn brings what can't be made anew after a restart: the person's words, a lead's news, or how a
   * task goes on that has begun. A teammate may drive the agent no longer by then.
   */
  outlasts(this: Office, { source, answersCard, driver, taskId }: QueueItem): boolean {
    const hasBegun = Boolean(this.taskById(taskId)?.turnsUsed)
    return (source === 'user' && !driver) || source === 'update' || answersCard !== undefined || hasBegun
  },

  /** Notes on disk that an agent's turn starts, or without a turn that it ended. */
  markInFlight(this: Office, agentId: string, item?: QueueItem): void {
    const others = this.state.inFlight.filter(turn => turn.agentId !== agentId)
    if (item) {
      const { taskId, source, replyTo } = item
      const unheard = this.outlasts(item) ? item : undefined
      this.state.inFlight = [...others, { agentId, taskId, source, replyTo, at: Date.now(), unheard }]
    } else this.state.inFlight = others
    this.saveLive()
  },

  /** An agent has heard what its turn began with. After a crash it only has to go on. */
  markHeard(this: Office, agentId: string): void {
    const { inFlight } = this.state
    if (!inFlight.some(turn => turn.agentId === agentId && turn.unheard)) return
    this.state.inFlight = inFlight.map(turn =>
      turn.agentId === agentId ? { ...turn, unheard: undefined } : turn,
    )
    this.persist()
  },

  /** Notes on disk that the person stopped an agent's turn: it takes a moment to end, and the app may quit before. */
  markStopped(this: Office, agentId: string): void {
    const { inFlight } = this.state
    if (!inFlight.some(turn => turn.agentId === agentId)) return
    this.state.inFlight = inFlight.map(turn =>
      turn.agentId === agentId ? { ...turn, isStopped: true } : turn,
    )
    this.saveLive()
  },

  /** Notes on disk which program runs an agent's turn, so that it can be ended after a crash. */
  markProcess(this: Office, agentId: string, pid: number | undefined): void {
    const { inFlight } = this.state
    if (!pid || !inFlight.some(turn => turn.agentId === agentId)) return
    this.state.inFlight = inFlight.map(turn => (turn.agentId === agentId ? { ...turn, pid } : turn))
    this.saveLive()
  },

  /** Tells the person, in the lead's chat, that something couldn't be read or saved. */
  tellProblem(this: Office, text: string): void {
    // The lead isn't known yet while the project opens. What the agents wait for then may never come: the app may quit.
    queueMicrotask(() => {
      if (!this.disposed) this.addMessage(this.leadId, { kind: 'note', tone: 'error', text })
    })
  },

  /** Tells the person that a save failed, which stays due. */
  tellUnsaved(this: Office, what: string, reason: string): void {
    this.tellProblem(
      `${what} can't be saved (${reason}). The changes are kept while the project is open, and saved as soon as that works again.`,
    )
  },

  /**
   * At opening: a task and its card lie in two files, and a kill may have come between their saves. The task's word
   * counts. One whose card never got its question or its wait goes on, and comes to that again.
   */
  catchUpCards(this: Office): void {
    for (const card of this.board.list) {
      const task = card.column === 'doing' ? this.taskById(card.taskId) : undefined
      if (!task) continue
      const { id, needsInput, waiting, startedAt } = card
      const { status } = task
      if ((status === 'input' && !needsInput) || (status === 'waiting' && !waiting)) {
        this.updateTask(task, { status: 'queued', unheard: [...(task.unheard ?? []), RESUME_PROMPT] })
      } else if (isActiveTask(status) && (needsInput || waiting)) {
        this.saveCard({ id, needsInput: undefined, waiting: undefined })
      } else if (startedAt && (status === 'done' || status === 'failed')) {
        // In one step, by which the next opening knows that this was to be done.
        this.soon(() => {
          const ended = this.cardForTask(task.id)
          if (ended?.column !== 'doing') return
          // The time until now wasn't spent on it.
          this.followTask({ ...ended, startedAt: undefined }, status, 'running')
          // Nobody has heard of it yet: not its reviewer, nor the cards that ran in it.
          if (status === 'done') this.endCard(task.id, { ok: true, text: task.result ?? '' })
        })
      }
    }
  },

  /**
   * At opening, of a board that this office wrote last: a kill may have come between its save and that of the tasks, so
   * that cards stand in Doing with nothing behind them. Those can be started again. What made a card in that moment,
   * such as the week's plan, isn't saved either and makes it anew.
   */
  undoLostStarts(this: Office): void {
    const savedAt = Math.max(...[this.stateFile, liveFile(this.stateFile)].map(changeTime))
    // Another computer's task isn't known here either.
    if (!savedAt || this.isShared()) return
    const isLost = (card: BoardCard): boolean => {
      const { column, taskId, updatedAt } = this.board.get(card.bundledWith) ?? card
      return column === 'doing' && taskId !== undefined && updatedAt > savedAt && !this.taskById(taskId)
    }
    const lost = this.board.inColumn('doing').filter(isLost)
    if (!lost.length) return
    for (const card of lost) {
      const isMadeAnew = card.createdAt > savedAt && card.createdBy !== 'me'
      if (isMadeAnew) this.board.delete(card.id)
      else this.board.put({ ...inColumn(card, 'todo'), taskId: undefined, bundledWith: undefined })
    }
    this.saveBoard()
  },

  /** At opening: ends a turn that the person had stopped before the app quit. */
  endStoppedTurn(this: Office, { agentId, taskId }: InFlightTurn): void {
    if (taskId && this.taskById(taskId)?.status !== 'running') return
    // Its chat may have been cleared.
    if (this.agents.has(agentId) && this.chatOf(agentId).size) {
      this.addMessage(agentId, { kind: 'note', tone: 'error', text: STOPPED, endsTurn: true })
    }
    if (taskId) this.endTask(taskId, { ok: false, text: STOPPED })
  },

  /** Goes on with what was cut off: turns under way, what the person had said meanwhile, and started tasks. */
  resumeInterrupted(this: Office, activeTasks: readonly string[]): void {
    const { inFlight: turns, waiting } = this.cutOff
    this.cutOff = { inFlight: [], waiting: [] }
    const { tasks } = this.state
    const goneOn = new Set<string>()
    const goOn = (agentId: string, item: QueueItem): void => {
      const agent = this.agents.get(agentId)
      if (!agent) return
      if (item.taskId) goneOn.add(item.taskId)
      this.enqueue(agent, item)
    }
    for (const turn of turns) if (turn.isStopped) this.endStoppedTurn(turn)
    const cutOff = turns.filter(({ isStopped }) => !isStopped)
    for (const { agentId, taskId, source, replyTo, unheard } of cutOff) {
      if (unheard || !this.agents.has(agentId)) continue
      if (taskId && tasks.get(taskId)?.status !== 'running') continue
      this.addMessage(agentId, { kind: 'note', tone: 'info', text: PICKING_UP })
      goOn(agentId, { prompt: RESUME_PROMPT, source, taskId, replyTo })
    }
    const justBegun = cutOff.flatMap(({ agentId, unheard }) => (unheard ? { agentId, item: unheard } : []))
    for (const { agentId, item } of [...justBegun, ...waiting]) {
      // A lead's news can wait for its next turn. What IT was asked to do can't: it may never have one.
      const canWait = item.source === 'update' && !this.agents.get(agentId)?.config.builtIn
      if (canWait) this.note(agentId, item.prompt)
      else if (!item.taskId || isActive(tasks.get(item.taskId))) goOn(agentId, item)
    }
    for (const id of activeTasks) {
      const task = tasks.get(id)
      if (task && isActive(task) && !goneOn.has(id)) this.startTask(task)
    }
    this.persist()
  },
}

/** When a file was written last; 0 when there is none. */
const changeTime = (file: string): Timestamp => statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0

const PICKING_UP = 'Picking up where it left off: the app restarted mid-turn.'

const isActive = (task: Task | undefined): boolean => task !== undefined && isActiveTask(task.status)
