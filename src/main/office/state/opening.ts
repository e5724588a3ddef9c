/** What an office does once when it opens, and whenever its project's files change on disk. */
import { basename } from 'node:path'
import { messageOf } from '../../../shared/basics/messageOf'
import type { BoardCard } from '../../../shared/board/board'
import { repairSections } from '../../../shared/board/briefs'
import type { ChatMessage } from '../../../shared/chat/chat'
import { atLeisure } from '../../basics/atLeisure'
import { after } from '../../basics/timers'
import { untilGitIsDone } from '../../files/listFile'
import { boardPath, readBoard, writeBoard } from '../../files/project/boardFile'
import { appendArchive, archiveFile, type Compaction, compactTasks } from '../../files/project/compactTasks'
import { DELETED } from '../../files/project/deletedTexts'
import { readHandoffs } from '../../files/project/handoffFiles'
import { notesChanged } from '../../files/project/noteFiles'
import { replacedTexts } from '../../files/project/ownTexts'
import { fileMark, renameFirst } from '../../files/replaceFile'
import { sprintsChanged, sprintsFile } from '../../files/project/sprintsFile'
import { saving } from '../../files/store'
import type { Watched } from '../../files/watchWorkspace'
import { gitUser } from '../../git/handoffs'
import { endStray } from '../../runtimes/agentProcesses'
import type { Office, TimerName } from '../office'
import type { CutOff } from './projectState'

export const openingMethods = {
  /**
   * Runs a step right after the current one, so that it sees the finished change, and in the order asked for. A
   * closed office does nothing more.
   */
  soon(this: Office, step: () => unknown): void {
    this.settled
      .then(() => (this.disposed ? undefined : step()))
      .catch((error: unknown) => console.error(`${this.projectName}:`, error))
  },

  /** The same for a step that many changes make due: it runs once for all of them. */
  soonOnce(this: Office, name: string, step: () => unknown): void {
    if (this.due.has(name)) return
    this.due.add(name)
    this.soon(() => {
      this.due.delete(name)
      return step()
    })
  },

  /** Moves chats that an older version kept in the state into their logs. */
  moveOldChats(this: Office, chats: ReadonlyMap<string, readonly ChatMessage[]>): void {
    for (const [agentId, messages] of chats) {
      if (!messages.length || this.log.has(agentId)) continue
      try {
        this.log.write(agentId, messages)
      } catch (error) {
        console.error(`Couldn't move an old chat of ${this.projectName}`, error)
        // The next save of the state has no chats in it, so the file that holds them is put aside then.
        const kept = basename(this.stateFile) + renameFirst(this.stateFile, '.old-chats')
        this.tellProblem(
          `The chat of “${agentId}” can't be moved to its new place. It will be kept in ${kept}.`,
        )
      }
    }
    if (chats.size) this.persist()
  },

  /** Reads the board, with each card's description and sections in line. No lead is picking anyone yet. */
  readRepairedBoard(this: Office): readonly BoardCard[] {
    const mark = fileMark(boardPath(this.folder))
    const cards = readBoard(this.folder)
    // On a long board this takes as long as reading it.
    const isInLine = mark !== undefined && mark === this.state.repairedBoard
    const repaired = cards
      .map(card => (card.assigning ? { ...card, assigning: undefined, unassigned: CUT_OFF } : card))
      .map(card => (isInLine ? card : repairSections(card)))
    if (repaired.some((card, at) => card !== cards[at])) {
      try {
        writeBoard(this.folder, repaired)
      } catch (error) {
        console.error(`Couldn't save the board of ${this.projectName}`, error) // The next change saves it.
      }
    }
    return repaired
  },

  /** Asks git for the person's name. */
  async learnMyName(this: Office): Promise<void> {
    const name = await gitUser(this.folder)
    if (this.disposed || name === this.me) return
    this.me = name
    this.state.me = name // It can wait for the next save.
    this.emitSnapshot()
  },

  /** Goes on with what the last quit or crash cut off, once the code that opens the project is done. */
  goOn(this: Office, { waiting, edits, keepsTexts }: CutOff): void {
    for (const agent of this.agents.values()) this.endOpenSteps(agent, { startedAt: 0 })
    this.recordCutOff(edits)
    // No turn begins before that is known.
    this.soon(() => this.chargeCutOff())
    const others = this.stopWaitsForPlan(waiting)
    this.catchUpCards()
    for (const { pid } of this.state.inFlight) if (pid) void endStray(pid)
    this.restoreWork(others)
    this.soon(() => this.resumeReviews())
    // New files would pass for a sign that somebody deleted the others by hand.
    this.soon(() => this.lookAlone(() => this.findTexts(keepsTexts)).finally(() => this.findTeam()))
    this.knowLimits()
    this.failCutOffPlanning()
    this.linkSkips()
    this.freeWaiting()
    this.resumeLandings()
    this.soon(() => this.decideWaiting())
    // A sprint has nobody else to start its next card when none was at work.
    this.soon(() => this.pumpSprints())
    this.soon(() => this.resumeCardPlans())
    // A team's budgets count only once its server has said what is spent of them.
    if (!this.workspace) this.soon(() => this.resumeAfterBudget())
    this.soon(() => atLeisure(() => this.refreshCodemap()))
  },

  /** Keeps the list of tasks short: see `compactTasks`. What can't be put away stays for the next opening. */
  compact(this: Office): void {
    const { state } = this
    const inUse = [...this.board, ...state.inFlight].flatMap(({ taskId }) => taskId ?? [])
    const keep = new Set([...inUse, ...state.shownTasks])
    const compacted = (): Compaction =>
      compactTasks({ tasks: state.tasks.list, taskInbox: state.taskInbox, cards: this.board.list, keep })
    const { tasks: staying, taskInbox } = compacted()
    if (staying.length === state.tasks.size && taskInbox.length === state.taskInbox.length) return
    try {
      const stays = new Set(staying)
      const leaving = state.tasks.list.filter(task => !stays.has(task))
      // No chat points at a task before there is one, and what lies further back would take ever longer to read.
      const since = leaving.reduce((first, { createdAt }) => Math.min(first, createdAt), Infinity)
      for (const agentId of this.messages.keys()) {
        for (const taskId of this.log.taskIds(agentId, since)) keep.add(taskId)
      }
      const shown = leaving.flatMap(({ id }) => (keep.has(id) ? id : []))
      state.shownTasks = [...state.shownTasks.filter(id => state.tasks.get(id)), ...shown]
      const compaction = compacted()
      appendArchive(archiveFile(this.stateFile), compaction.archived)
      state.tasks.replaceAll(compaction.tasks)
      state.taskInbox = compaction.taskInbox
      this.persist()
    } catch (error) {
      console.error(`Couldn't put away the old tasks of ${this.projectName}`, error)
    }
  },

  /** Calls back after a time, in the place of what waits under the same name. */
  setTimer(this: Office, name: TimerName, ms: number, callback: () => void): void {
    this.timers.get(name)?.()
    if (this.disposed) return
    const fire = (): void => {
      this.timers.delete(name)
      callback()
    }
    this.timers.set(name, after(ms, fire, { keepAlive: false }))
  },

  /** Reads what a pull, an editor or a sync changed; what this office wrote itself is no change. */
  readChangedFiles(this: Office, changed: ReadonlySet<Watched>): void {
    const { folder, disposed } = this
    if (disposed || !this.hasFolder()) return
    // What is aside for a moment isn't lost.
    const isAside = untilGitIsDone(folder)
    if (isAside) return void isAside.then(() => this.readChangedFiles(changed))
    this.goOnInFolder()
    // A save that waits takes in such changes itself.
    if (!saving(boardPath(folder))) this.takeInBoard()
    if (!saving(sprintsFile(folder)) && sprintsChanged(folder)) {
      this.takeInSprints()
    }
    if (changed.has(DELETED)) this.hearOfDeleted()
    const hasTexts = [...changed].some(name => name !== 'board.json' && name !== 'sprints.json')
    if (hasTexts && this.textsLook) {
      // What is missing waits for that look; what has come doesn't.
      void this.textsLook.then(() => this.readChangedFiles(changed))
      return this.readChangedTexts(changed)
    }
    const replaced = hasTexts ? replacedTexts(folder) : []
    if (MADE.some(name => changed.has(name))) this.soon(() => this.leaveOutUntouched())
    if (!replaced.length) return this.readChangedTexts(changed)
    void this.lookAlone(() => this.bringBackThrown(replaced))
      .catch((error: unknown) => this.tellProblem(`What git took can't be written back: ${messageOf(error)}`))
      .then(() => this.readChangedTexts(changed))
  },

  /** The same for what people and agents write. */
  readChangedTexts(this: Office, changed: ReadonlySet<Watched>): void {
    const { folder, disposed } = this
    if (disposed || !this.hasFolder()) return
    if (changed.has('notes') && notesChanged(folder)) {
      this.takeInNotes()
    }
    if (changed.has('handoffs')) {
      this.handoffs = readHandoffs(folder)
      this.emit({ type: 'handoffs', handoffs: this.handoffs })
    }
    if (changed.has('settings.json')) this.takeInSettings()
    if (changed.has('agents')) this.takeInTeam()
  },
}

/** The app itself writes there for a new project. */
const MADE: readonly Watched[] = ['agents', 'area-notes', 'settings.json']

const CUT_OFF = 'Nobody was assigned: the app closed before the lead had picked anyone.'
