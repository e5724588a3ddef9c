/** The end of a card's run: what it leaves for the next one, and when the card has failed often enough. */
import { accountProblem, accountReason, accountRemedy, needsCredit } from '../../../shared/accounts/apiErrors'
import { cutText, shorten } from '../../../shared/basics/cutText'
import { HOUR } from '../../../shared/basics/durations'
import { capitalized } from '../../../shared/basics/words'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { BoardCard } from '../../../shared/board/board'
import type { ChatMessage } from '../../../shared/chat/chat'
import { isPerson } from '../../../shared/board/people'
import { touchMisses } from '../../../shared/board/touches'
import { bundleOutcome } from '../../../shared/planning/bundles'
import { pausedByHand } from '../../../shared/planning/run/runRules'
import { startsInRun } from '../../../shared/standing/cardNeeds'
import type { Task } from '../../../shared/tasks/tasks'
import { failedItself, isUnderWay, wasStopped } from '../../../shared/tasks/taskStates'
import type { Office } from '../office'
import { withTimeUntil } from './tasks'

/** A card stops starting after more bad runs than this within the window. */
export const MAX_BAD_RUNS = 5
const BAD_RUN_WINDOW_MS = HOUR

const FILES_NAMED = 30
const LONGEST_ERROR = 200
const LONGEST_SAID = 2000

export const cardRunsMethods = {
  /** Closes a run that no longer fits its card. The next one hears how far it got. */
  supersede(this: Office, card: BoardCard, task: Task, why: string): void {
    const { id, title, needsInput, waiting } = card
    if (why === STARTED_AGAIN && (task.status !== 'failed' || failedItself(task)))
      this.noteBadRun(id, task.id)
    this.dropTurns(task)
    const question = askedOn(card)
    const failure = task.status === 'failed' ? (task.unanswered ?? task.result) : undefined
    const stoppedBy = needsInput?.question ?? failure ?? waiting?.label
    // Its first turn counts only once that has ended.
    const hasBegun =
      task.turnsUsed !== undefined || this.state.inFlight.some(({ taskId }) => taskId === task.id)
    const earlierRun = hasBegun
      ? this.handoffOf(task, why, stoppedBy, question ?? task.unanswered)
      : card.earlierRun
    this.saveCard({
      id,
      taskId: undefined,
      needsInput: undefined,
      waiting: undefined,
      earlierRun,
      ...(question && { description: withOpenQuestion(card) }),
    })
    this.resolveNeeds(task.id, `Closed: the card was ${why}`)
    this.updateTask(task, { status: 'superseded', result: `Superseded: the card was ${why}.`, runOf: id })
    this.settleBundle(card, false)
    this.emit({ type: 'attention_resolved', key: `card:${id}` })
    const text = `Closed the earlier run of “${title}”: the card was ${why}.`
    this.addMessage(task.agentId, { kind: 'note', tone: 'info', text, technical: true })
    this.refreshWaiting(task.agentId)
  },

  /**
   * Ends a run wherever it stands, since its agent doesn't have the card any more. The card may be in Done by now, and a turn
   * that is only stopped would bring it back from there: so its task goes first.
   */
  takeFromAgent(this: Office, card: BoardCard, task: Task): void {
    const { id } = card
    this.board.put(withTimeUntil(card, Date.now()))
    this.supersede(card, task, 'taken off its agent')
    this.abortTurnOf(task)
    if (this.board.get(id)?.column === 'doing') this.moveCard(id, 'todo')
  },

  /** What the next run of a card is told of a closed one. */
  handoffOf(
    this: Office,
    task: Task,
    why: string,
    stoppedBy: string | undefined,
    question: string | undefined,
  ): string {
    const files = (this.changedBy(task.id) ?? []).slice(0, FILES_NAMED)
    const said = this.lastSaidOn(task)
    return [
      '## From the earlier run',
      `An earlier run of this card stopped${stoppedBy ? `: ${stoppedBy}` : '.'} It was closed when the card was ${why}. Its work is on disk; check where it got to before you start.`,
      files.length && ['Files it changed:', ...files.map(file => `- ${file}`)].join('\n'),
      said && `The last that its agent said:\n\n${cutText(said, LONGEST_SAID)}`,
      question && `It asked the user: ${question}\n  Nobody answered. Make a sensible choice and say which.`,
    ]
      .filter(Boolean)
      .join('\n\n')
  },

  /** What an agent said last while it worked on a task. Another one, or another program, has only this of their talk. */
  lastSaidOn(this: Office, { id, agentId, turnsUsed, createdAt }: Task): string | undefined {
    if (turnsUsed === undefined) return undefined
    const { list } = this.chatOf(agentId)
    // Tasks that were started together have their headings before the work on the first.
    const checkout = this.worktreeCardFor(id)
    if (checkout) {
      const said = list.filter(message => message.kind === 'assistant')
      return said.findLast(({ wtCard, at }) => wtCard === checkout && at >= createdAt)?.text
    }
    const start = list.findLastIndex(message => message.kind === 'task' && message.taskId === id)
    if (start < 0) return undefined
    const isOver = (message: ChatMessage): boolean =>
      message.kind === 'task' || (message.kind === 'user' && message.whileWorking !== 'steered')
    const end = list.findIndex((message, at) => at > start && isOver(message))
    const run = list.slice(start, end < 0 ? undefined : end)
    return run.findLast(message => message.kind === 'assistant')?.text
  },

  /** Takes a task's turns off its agent's queue. */
  dropTurns(this: Office, { id, agentId }: Task): void {
    const agent = this.agents.get(agentId)
    if (!agent) return
    agent.queue = agent.queue.filter(({ taskId }) => taskId !== id)
    this.refreshQueue(agent)
    this.persist()
  },

  /** Stops the work on a card that was moved off Doing, by the person or by a teammate. */
  stopCard(this: Office, card: BoardCard, task: Task, isTeammates = false): void {
    const { id, needsInput } = card
    if (needsInput) this.emit({ type: 'attention_resolved', key: `card:${id}` })
    const unanswered = askedOn(card)
    if (unanswered) {
      this.saveCard({ id, description: withOpenQuestion(card) })
      this.updateTask(task, { unanswered })
    }
    const result = 'Stopped: moved back off Doing.'
    this.endEarly(card, task, { status: 'failed', endedBy: 'person', result })
    const text = isTeammates
      ? `A teammate stopped “${card.title}”.`
      : `Stopped “${card.title}”: it was moved off Doing.`
    this.addMessage(task.agentId, { kind: 'note', tone: 'info', text })
  },

  /** Stops all work on a card that has just left the board. */
  stopDeleted(this: Office, card: BoardCard, isTeammates = false): void {
    const task = this.taskById(card.taskId)
    this.keepDeletedCost(card)
    this.endAssigning(card)
    this.stopReviewers(card.id)
    this.settleBundle(card, false)
    if (card.needsInput || card.landError) this.emit({ type: 'attention_resolved', key: `card:${card.id}` })
    if (!task) return
    this.resolveNeeds(task.id, 'Closed: the card was deleted')
    if (!isUnderWay(task)) return
    this.updateTask(task, { runOf: card.id })
    const result = 'Stopped: its card was deleted.'
    this.endEarly(card, task, { status: 'failed', endedBy: 'person', result })
    const text = `Stopped “${card.title}”: ${isTeammates ? 'a teammate deleted it' : 'it was deleted'}.`
    this.addMessage(task.agentId, { kind: 'note', tone: 'info', text })
  },

  /** A card is about to be put in Done: what it was still to do or asks is over. A turn that works on it may finish. */
  closeForDone(this: Office, card: BoardCard): void {
    const task = this.taskById(card.taskId)
    if (!task || !isUnderWay(task) || task.status === 'running') return
    this.endEarly(card, task, { status: 'declined', result: 'Closed: its card was moved to Done.' })
    const text = `Closed the run of “${card.title}”: it was moved to Done.`
    this.addMessage(task.agentId, { kind: 'note', tone: 'info', text })
  },

  /** Ends a run wherever it stands: in a turn, in the queue, or in a wait. */
  endEarly(
    this: Office,
    { id }: BoardCard,
    task: Task,
    end: Pick<Task, 'status' | 'endedBy' | 'result'>,
  ): void {
    const isAtWork = this.abortTurnOf(task)
    // A turn that is stopped ends its task, unless the task's next one is queued already.
    if (isAtWork && task.status === 'running') return
    const { waiting, needsInput } = this.board.get(id) ?? {}
    this.dropTurns(task)
    if (waiting || needsInput) this.saveCard({ id, waiting: undefined, needsInput: undefined })
    this.updateTask(task, end)
    this.refreshWaiting(task.agentId)
  },

  /** Stops the turn that works on a task; gives whether there is one. */
  abortTurnOf(this: Office, { id, agentId }: Task): boolean {
    const agent = this.agents.get(agentId)
    // From before the turn begins until all that follows it has ended.
    if (!agent || !this.state.inFlight.some(({ taskId }) => taskId === id)) return false
    agent.pendingPark = undefined
    agent.abort?.abort()
    this.markStopped(agentId)
    return true
  },

  /** Counts a run that failed. Where only the person's account can help, the card stops at once. */
  cardRunFailed(this: Office, { id }: BoardCard, task: Task, text: string): void {
    if (wasStopped(task)) return
    this.noteBadRun(id, task.id)
    const card = this.board.get(id)
    if (!card || this.isInRun(id) || !accountProblem(text)) return
    const why = needsCredit(text) ? NO_CREDIT : SIGNED_OUT
    this.blockCard(
      card,
      `${why}${shortError(accountReason(text))} ${capitalized(accountRemedy(text))}, then clear Blocked (or move it to Doing) to run it again.`,
    )
  },

  /** The person has signed in: no card is blocked for that any more, and what it stopped here goes on. */
  freeSignedOut(this: Office): void {
    this.triedForAccount.clear()
    // A teammate's card waits for their account.
    const isOurs = ({ taskId }: BoardCard): boolean => !this.isShared() || this.taskById(taskId) !== undefined
    this.goOnStopped(this.board.list.filter(card => isSignedOut(card) && isOurs(card)))
  },

  /**
   * A turn that began at `since` went well, so its account works again, and what waits for that goes on: once, since a card
   * may have an account of its own.
   */
  noteAccountWorks(this: Office, runtime: string, since: Timestamp): void {
    const { account } = this.state.autopilot
    const waits = ({ id, taskId }: BoardCard): boolean => {
      const task = this.taskById(taskId)
      const agent = this.agents.get(task?.agentId ?? '')
      if (task?.status !== 'failed' || task.updatedAt > since || !agent) return false
      if (this.triedForAccount.has(id) || !accountProblem(task.result)) return false
      return (task.plan ?? this.ownRuntime(agent)) === runtime
    }
    const stopped = this.board.inColumn('todo').filter(waits)
    for (const { id } of stopped) this.triedForAccount.add(id)
    this.goOnStopped(stopped.filter(isSignedOut))
    if (account && !account.resumeAt && stopped.some(({ id }) => this.isInRun(id))) this.clearAccount(true)
  },

  /**
   * Whether a card waits for its account to work again, by itself or with its run. One whose failure the person has dismissed
   * doesn't.
   */
  waitsForAccount(this: Office, card: BoardCard): boolean {
    const { status, result } = this.taskById(card.taskId) ?? {}
    const isRuns = this.isInRun(card.id) && status === 'failed' && accountProblem(result)
    return (isSignedOut(card) || isRuns) && this.state.taskInbox.some(({ taskId }) => taskId === card.taskId)
  },

  /**
   * Has cards go on that only their account stopped. A sprint that works by itself takes up its own, and so does a run that
   * the person has paused, once they have it go on.
   */
  goOnStopped(this: Office, stopped: readonly BoardCard[]): void {
    const run = this.state.autopilot
    // They are blocked until now.
    const isPaused = ({ id }: BoardCard): boolean => pausedByHand(run) && startsInRun({ id }, run)
    const own = stopped.filter(
      card => this.waitsForAccount(card) && !this.isSprintsToStart(card) && !isPaused(card),
    )
    for (const { id } of stopped) this.saveCard({ id, blocked: undefined })
    for (const card of this.board.withIds(own.map(({ id }) => id))) {
      if (this.mayStart(card)) this.startCard(card, { now: true })
    }
    if (stopped.length) this.pumpSoon()
  },

  blockCard(this: Office, { id, title, blocked }: BoardCard, reason: string): void {
    if (blocked === reason) return
    this.saveCard({ id, blocked: reason })
    this.addMessage(this.leadId, { kind: 'note', tone: 'error', text: `Blocked “${title}”: ${reason}` })
  },

  /** A run counts once, however often it ends badly. */
  noteBadRun(this: Office, cardId: string, taskId: string): void {
    this.badRuns.set(cardId, new Map(this.badRuns.get(cardId)).set(taskId, Date.now()))
  },

  recentBadRuns(this: Office, cardId: string): number {
    const since = Date.now() - BAD_RUN_WINDOW_MS
    const recent = [...(this.badRuns.get(cardId) ?? [])].filter(([, at]) => at >= since)
    this.badRuns.set(cardId, new Map(recent))
    return recent.length
  },

  /** Settles the cards that ran in another card's task: they are done with it, or run alone. */
  settleBundle(this: Office, { id: headId, title }: BoardCard, ok: boolean, report = ''): void {
    const riders = this.board.list.filter(({ bundledWith }) => bundledWith === headId)
    if (!riders.length) return
    for (const { id } of riders) {
      this.saveCard({ id, bundledWith: undefined })
      this.moveCard(id, ok ? 'done' : 'todo')
      if (ok) this.saveCard({ id, doneNote: `${RAN_WITH}“${title}”: ${bundleOutcome(report, id)}` })
    }
    if (ok) return this.waitForHead(headId, riders)
    const { bundles } = this.state.autopilot
    if (!bundles?.some(({ cardIds, split }) => cardIds[0] === headId && !split)) return
    this.saveRun({
      bundles: bundles.map(bundle => (bundle.cardIds[0] === headId ? { ...bundle, split: true } : bundle)),
    })
  },

  /** A person takes over a card that ran in another one's task, whose agent hears to leave it out. */
  leaveBundle(this: Office, cardId: string, headId: string | undefined): void {
    const card = this.board.get(cardId)
    if (headId === undefined || !card || !isPerson(card.assignee)) return
    if (card.bundledWith) this.saveCard({ id: cardId, bundledWith: undefined })
    if (card.column === 'doing' && card.assignee !== 'me') this.moveCard(cardId, 'todo')
    const { taskId = '' } = this.board.get(headId) ?? {}
    this.messageTask(taskId, `The user does “${card.title}” themselves now. Leave it out.`)
  },

  /** Compares what a run changed with the files that its card had named. */
  checkTouches(this: Office, { id, files = [] }: BoardCard, { agentId, changedFiles = [] }: Task): void {
    if (!changedFiles.length) return
    const misses = touchMisses(files, changedFiles)
    this.saveCard({ id, touchMisses: misses.length ? misses : undefined })
    if (!files.length) return
    const { cards, missed } = this.state.touchStats.get(agentId) ?? { cards: 0, missed: 0 }
    this.state.touchStats.set(agentId, { cards: cards + 1, missed: missed + (misses.length ? 1 : 0) })
    this.persist()
  },
}

/** What the run of a card has asked the person. */
const askedOn = ({ needsInput }: BoardCard): string | undefined =>
  needsInput?.reason === 'asked' ? needsInput.question : undefined

const withOpenQuestion = ({ description, needsInput }: BoardCard): string =>
  `${description.trimEnd()}\n\n## Open question from the earlier run\n\n${needsInput?.question}`

const SIGNED_OUT = "Not signed in, so it can't run: "

const NO_CREDIT = "No credit left, so it can't run: "

const isSignedOut = ({ blocked = '' }: BoardCard): boolean =>
  blocked.startsWith(SIGNED_OUT) || blocked.startsWith(NO_CREDIT)

/** Why a run is closed whose card is started once more. */
export const STARTED_AGAIN = 'started again'

/** How the note on a card begins that was done in another's task. */
export const RAN_WITH = 'Done · ran with '

/** An error in one line, as it stands on a card. */
export const shortError = (text: string): string => {
  const line = text
    .trim()
    .replace(/^Error:\s*/, '')
    .replaceAll(/\s+/g, ' ')
  return shorten(line, LONGEST_ERROR)
}
