/**
 * What the sprints, the run and their pulls all go by: whether a card may start, how many may run, and which cards
 * keep others from their files. docs/scheduling.md has the whole picture.
 */
import { availableParallelism } from 'node:os'
import { MINUTE } from '../../../shared/basics/durations'
import { unique } from '../../../shared/basics/lists'
import { type BoardCard, isUnstartedColumn } from '../../../shared/board/board'
import { isPerson } from '../../../shared/board/people'
import { isCautious } from '../../../shared/board/touches'
import type { PlanBundle } from '../../../shared/planning/autopilot'
import { activeBundles } from '../../../shared/planning/bundles'
import { depsOf, runLive } from '../../../shared/planning/run/runRules'
import {
  firstOverlap,
  type ParallelFacts,
  type ParallelLimit,
  parallelLimit,
  type Schedulable,
} from '../../../shared/planning/runnable'
import { isActiveTask, type Task } from '../../../shared/tasks/tasks'
import { isUnderWay, wasStopped } from '../../../shared/tasks/taskStates'
import { appView } from '../../basics/appView'
import { freeMemGb } from '../../runtimes/freeMemory'
import type { Office } from '../office'

type Machine = Pick<ParallelFacts, 'cpus' | 'freeMemGb'>

export const schedulingMethods = {
  /** Asks for one pump after the current step, however many changes make it due. */
  pumpSoon(this: Office): void {
    this.soonOnce('pump', () => this.pumpSprints())
  },

  /** How many cards may run at once now. */
  parallelNow(this: Office, machine?: Machine): ParallelLimit {
    const { parallel, maxParallel, budget } = this.settings
    return parallelLimit({
      manual: parallel === 'manual' ? maxParallel : undefined,
      agents: Math.max(1, this.workers().length),
      ...(machine ?? thisMachine()),
      nearUsageLimit: this.board
        .inColumn('doing')
        .some(({ needsInput }) => needsInput?.reason === 'usage-limit'),
      budgetUsed: budget.dailyUsd && 1 - this.leftToday() / budget.dailyUsd,
    })
  },

  /** The ids of the agents that take cards. */
  workers(this: Office): readonly string[] {
    return [...this.agents].flatMap(([id, agent]) =>
      this.isLead(agent) || agent.hasLeft || agent.isAway ? [] : id,
    )
  },

  /** Whether the app may start a card by itself, once those are done that it comes after and there is room. */
  mayStart(this: Office, card: BoardCard): boolean {
    const { column, blocked, needsInput, assignee = '' } = card
    const agent = this.onTeam(assignee)
    const isReady = column === 'todo' && !blocked && !needsInput && !!agent && !agent.isAway
    return isReady && !this.isStopped(card) && !this.isWorkElsewhere(card)
  },

  /** Whether only the person starts a card: they ended its last run, undid it, or stopped Autopilot before it began. */
  isStopped(this: Office, { id, taskId, stoppedRun, assignee }: BoardCard): boolean {
    // What a person does themselves has no Start. Once an agent has it, all that was stopped holds again.
    if (isPerson(assignee)) return false
    if (this.isHeldBack(id)) return true
    const task = this.taskById(taskId)
    // Of a run that was undone, or is on a teammate's computer, only the card tells.
    return task?.status === 'failed' ? wasStopped(task) : !!taskId && stoppedRun === taskId
  },

  isHeldBack(this: Office, cardId: string): boolean {
    return this.state.autopilot.heldBack?.includes(cardId) === true
  },

  /** The cards that only the person starts, once those of these are among them that haven't started. */
  withHeldBack(this: Office, cardIds: readonly string[]): readonly string[] {
    const held = this.board.withIds(unique([...(this.state.autopilot.heldBack ?? []), ...cardIds]))
    // What a person is at, no agent has started.
    const isToStart = ({ column, assignee }: BoardCard): boolean =>
      isUnstartedColumn(column) || (column === 'doing' && isPerson(assignee))
    return held.flatMap(card => (isToStart(card) && !isUnderWay(this.taskById(card.taskId)) ? card.id : []))
  },

  /** The person has these cards start, or a plan with them in it. */
  releaseCards(this: Office, cardIds: readonly string[]): void {
    if (!cardIds.some(id => this.isHeldBack(id))) return
    const heldBack = this.state.autopilot.heldBack?.filter(id => !cardIds.includes(id))
    this.saveRun({ heldBack: heldBack?.length ? heldBack : undefined })
  },

  /** The person starts a plan with a card in it: had they undone its work, it may run again. */
  allowUndone(this: Office, card: BoardCard): void {
    const isDone = this.taskById(card.taskId)?.status === 'done'
    if (isDone && this.isStopped(card)) this.saveCard({ id: card.id, stoppedRun: undefined })
  },

  /** Whether a card's task is the lead's draft, which the person hasn't approved. */
  isProposedDraft(this: Office, { taskId }: BoardCard): boolean {
    return this.taskById(taskId)?.status === 'proposed'
  },

  /** The cards that keep their agents busy, with their tasks. One that is being answered for the person is among them. */
  cardsAtWork(this: Office): readonly { readonly card: BoardCard; readonly task: Task }[] {
    return this.board.inColumn('doing').flatMap(card => {
      const task = this.taskById(card.taskId)
      return task && (isActiveTask(task.status) || this.settling.has(card.id)) ? { card, task } : []
    })
  },

  busyAgents(this: Office): Set<string> {
    return new Set(this.cardsAtWork().map(({ task }) => task.agentId))
  },

  /** Whether a card's task waits behind another card of its agent. One that is only being made ready doesn't. */
  isQueued(this: Office, { taskId }: BoardCard): boolean {
    const task = this.taskById(taskId)
    if (task?.status !== 'queued') return false
    const place = ({ status, queuePos = Infinity }: Task): number => (status === 'running' ? 0 : queuePos)
    const own = this.cardsAtWork()
      .map(each => each.task)
      .filter(({ agentId, status }) => agentId === task.agentId && isActiveTask(status))
    const first = own.reduce((ahead, other) => (place(other) < place(ahead) ? other : ahead), own[0] ?? task)
    return first !== task
  },

  /** The bundle that a card is in. Those of a live run go before those of the board. */
  bundleOf(this: Office, cardId: string): PlanBundle | undefined {
    const { autopilot } = this.state
    const planned =
      runLive(autopilot) && activeBundles(autopilot).find(({ cardIds }) => cardIds.includes(cardId))
    if (planned) return planned
    const head = this.board.bundleHeads.find(
      ({ id, runsWith }) => id === cardId || runsWith?.includes(cardId),
    )
    return head && { id: `b-${head.id}`, cardIds: [head.id, ...(head.runsWith ?? [])] }
  },

  schedulable(this: Office, card: BoardCard): Schedulable {
    const { id, title, assignee = '' } = card
    const files = this.bundleOf(id)?.cardIds.flatMap(each => this.board.get(each)?.files ?? []) ?? card.files
    return { id, title, files, cautious: isCautious(this.state.touchStats.get(assignee)) }
  },

  /** The agents' cards in Doing. Those that wait keep their files too, but not from the cards they wait for. */
  editing(this: Office): readonly Schedulable[] {
    return this.board.inColumn('doing').flatMap(card => {
      if (!this.isAgentCard(card)) return []
      const { waiting } = this.board.get(card.bundledWith) ?? card
      return { ...this.schedulable(card), ...(waiting && { waitsFor: neededFor(this, waiting.on) }) }
    })
  },

  /** The first running card that a card can't run beside, and the line that it shows meanwhile. */
  overlapWith(
    this: Office,
    card: BoardCard,
    running: readonly Schedulable[],
  ): { readonly other: Schedulable; readonly line: string } | undefined {
    const others = running.filter(({ id }) => id !== card.id)
    return firstOverlap(this.schedulable(card), others, this.settings.hotFiles)
  },

  setOverlapWait(this: Office, { id }: Pick<BoardCard, 'id'>, overlapWait: string | undefined): void {
    const card = this.board.get(id)
    if (card && card.overlapWait !== overlapWait) this.saveCard({ id, overlapWait })
  },

  /** What lies in To do as the person presses Start. An owner agrees to the steps of a plan, and to nothing else. */
  seenAtStart(this: Office): readonly string[] {
    return appView() === 'simple' ? [] : this.board.idsIn('todo')
  },

  /**
   * What idle agents may take of the cards that lay in To do when the person pressed Start: none that an agent wrote and
   * nobody agreed to, and none at all while the person has the Focused view.
   */
  spareCards(this: Office, atStart: readonly string[] = []): readonly BoardCard[] {
    if (appView() === 'simple') return []
    return this.board
      .withIds(atStart)
      .filter(({ column, createdBy = 'me' }) => column === 'todo' && isPerson(createdBy))
  },

  /** Starts a card early for an agent with nothing else to do. With `now` it waits for no other card. */
  startPulled(this: Office, card: BoardCard, fromSprint: string | undefined, now = false): void {
    const { id, title, assignee = '' } = card
    const pulledForward = { ...(fromSprint && { fromSprint }), at: Date.now() }
    const pulled = this.saveCard({ id, pulledForward }, this.leadId)
    const source = [...this.sprints, ...(this.state.autopilot.sprints ?? [])].find(
      each => each.id === fromSprint,
    )
    const from = source ? `“${source.goal}”` : 'To do'
    this.tell(`Pulled forward “${title}” from ${from}: ${this.nameOf(assignee)} had nothing else to start.`)
    this.startScheduled(pulled, now)
  },

  /** Starts a card for a pump. One that failed too often is blocked instead, and its place is free again. */
  startScheduled(this: Office, card: BoardCard, now = false): void {
    // With a start that can't be saved, as on a full disk, it would start once more at each opening.
    if (!this.saveLive()) return this.setTimer('disk', MINUTE, () => this.pumpSprints())
    if (!this.startCard(card, { now }) && this.board.get(card.id)?.blocked) this.pumpSoon()
  },

  /** Says something in the lead's chat. */
  tell(this: Office, text: string, tone: 'info' | 'error' = 'info'): void {
    if (!this.disposed) this.addMessage(this.leadId, { kind: 'note', tone, text })
  },

  /** Says there how branches or a run get on. What goes wrong with them is for everybody. */
  tellTechnical(this: Office, text: string, tone: 'info' | 'error' = 'info'): void {
    if (tone === 'error') this.tell(text, tone)
    else if (!this.disposed) this.addMessage(this.leadId, { kind: 'note', tone, text, technical: true })
  },

  /** Calls the person to the lead's chat. */
  callPerson(this: Office, text: string, key?: string): void {
    this.emit({ type: 'attention', agentId: this.leadId, reason: 'needs_you', text, ...(key && { key }) })
  },
}

let cpus: number | undefined

const thisMachine = (): Machine => ({
  cpus: (cpus ??= availableParallelism()),
  freeMemGb: freeMemGb(),
})

/** The cards that have to run before a wait for some can end. */
const neededFor = (office: Office, on: readonly string[]): ReadonlySet<string> => {
  const needed = new Set(office.unfinished(on))
  for (const id of needed) {
    const card = office.board.get(id)
    const isAhead = card !== undefined && isUnstartedColumn(card.column)
    const before = isAhead
      ? [...depsOf(office.autopilotEntry(id), card), ...(office.bundleOf(id)?.cardIds ?? [])]
      : [...(card?.waiting?.on ?? []), ...(card?.bundledWith ? [card.bundledWith] : [])]
    for (const other of office.unfinished(before)) needed.add(other)
  }
  return needed
}
