/** Cards that others wait for and that won't finish by themselves: noticing them, and the person's ways out. */
import { DAY } from '../../../shared/basics/durations'
import { agentsQuestion } from '../../../shared/board/agentsQuestion'
import type { BlockerReason, BoardCard, CardWait } from '../../../shared/board/board'
import { needsMyReview } from '../../../shared/board/people'
import { waitsByItself } from '../../../shared/standing/cardNeeds'
import type { Task } from '../../../shared/tasks/tasks'
import { isFinished, isUnderWay, wasStopped } from '../../../shared/tasks/taskStates'
import type { Office } from '../office'
import { finishedNote } from '../tasks/drafts'

export const blockersMethods = {
  /** Marks the cards that wait for something that won't come by itself, and unmarks them when it runs again. */
  checkWaiters(this: Office): void {
    for (const card of this.board.waiting) {
      const task = this.taskById(card.taskId)
      if (card.waiting && task?.status === 'waiting') this.checkWaiter(card, card.waiting, task)
    }
  },

  checkWaiter(this: Office, { id, title }: BoardCard, wait: CardWait, { agentId }: Task): void {
    const [stopped] = wait.on.flatMap(cardId => {
      const reason = this.blockerStopped(cardId, id)
      return reason ? { cardId, reason } : []
    })
    const { blocked } = wait
    if (blocked?.cardId === stopped?.cardId && blocked?.reason === stopped?.reason) return
    if (stopped) {
      const why = `“${this.titleOf(stopped.cardId)}” ${IN_WORDS[stopped.reason]}`
      const waiting = { ...wait, label: `Blocked: ${why}`, blocked: { ...stopped, at: Date.now() } }
      this.saveCard({ id, waiting })
      const way = this.asksItself(this.board.get(stopped.cardId)) ? 'Answer' : 'Retry'
      const text = `“${title}” is blocked: ${why}. ${way} it, mark it done, or stop waiting.`
      this.addMessage(agentId, { kind: 'note', tone: 'error', text })
      this.emit({ type: 'attention', agentId, reason: 'needs_you', text: `Blocked: ${title}` })
    } else this.saveCard({ id, waiting: { ...wait, label: this.waitLabel(wait.on), blocked: undefined } })
    this.refreshWaiting(agentId)
    // A run asks the person about such a card, or doesn't any more.
    this.pumpSoon()
  },

  /** Why a card or a draft won't be done by itself, or not before the one that waits for it. */
  blockerStopped(this: Office, id: string, waiterId?: string): BlockerReason | undefined {
    const card = this.board.get(id)
    if (!card) return this.taskById(id)?.status === 'declined' ? 'declined' : undefined
    if (card.column === 'done' || this.settling.has(id)) return undefined
    const task = this.taskById(card.taskId)
    const { status, result = '' } = task ?? {}
    // What a limit stopped gets done without the person, only later.
    if (card.needsInput && waitsByItself(card.needsInput, this.limits())) return undefined
    if (card.needsInput || status === 'input') return 'needs input'
    if (status === 'declined') return 'declined'
    if (task && status === 'failed') {
      if (wasStopped(task)) return 'stopped'
      return /^interrupted/i.test(result) ? 'interrupted' : 'failed'
    }
    if (this.isStopped(card)) return 'stopped'
    // Its mark keeps it from starting, also where no run of it is left that says why.
    if (card.blocked && !isUnderWay(this.taskById(card.taskId))) return 'not running'
    if (waiterId !== undefined && this.waitsOnCard(id, waiterId)) return 'loop'
    return this.orphaned(card) || this.isForsaken(card) ? 'not running' : undefined
  },

  /** Whether a card can't be done before another one is. */
  waitsOnCard(this: Office, from: string, to: string): boolean {
    const before = (id: string): readonly string[] => {
      const card = this.board.get(id)
      if (!card || card.column === 'done') return []
      return [card.blockedBy ?? [], this.autopilotEntry(id)?.after ?? [], card.bundledWith ?? []].flat()
    }
    return pathBetween(from, to, before) !== undefined
  },

  /** The cards through whose "Blocked by" one waits for another, both included. */
  blockedPath(this: Office, from: string, to: string): readonly string[] | undefined {
    return pathBetween(from, to, id => this.board.get(id)?.blockedBy ?? [])
  },

  /** Whether a card's task is another computer's of the team. */
  isTeammates(this: Office, { taskId }: BoardCard): boolean {
    return this.isShared() && taskId !== undefined && !this.taskById(taskId)
  },

  /** Whether a teammate's agent has a card: it stands in Doing, with a task of another computer's. */
  isElsewhere(this: Office, card: BoardCard): boolean {
    const head = this.board.get(card.bundledWith) ?? card
    return head.column === 'doing' && this.isTeammates(head)
  },

  /** Whether that computer has said nothing of the card for so long that it may never come back. */
  isForsaken(this: Office, card: BoardCard): boolean {
    return this.isElsewhere(card) && Date.now() - card.updatedAt > DAY
  },

  /** Whether finished work is on a teammate's computer, which lands it or asks its own person, and has said so lately. */
  isLandedElsewhere(this: Office, card: BoardCard): boolean {
    const { column, updatedAt } = card
    const isTheirs = column === 'review' && this.isTeammates(card)
    return isTheirs && Date.now() - updatedAt <= DAY && !needsMyReview(card, this.myReviews())
  },

  /** Whether an agent's card stands in Doing although nothing works on it. */
  orphaned(this: Office, card: BoardCard): boolean {
    if (card.column !== 'doing' || !this.isAgentCard(card) || card.needsInput) return false
    if (this.isElsewhere(card)) return false
    const head = card.bundledWith === undefined ? card : this.board.get(card.bundledWith)
    const task = this.taskById(head?.taskId)
    if (!task) return true
    if (head === card) return task.status === 'carded'
    return head?.column !== 'doing' || !(isUnderWay(task) || ['proposed', 'done'].includes(task.status))
  },

  // The ways out

  /** Has a card try again, in whatever way it stopped. */
  retryBlocker(this: Office, cardId: string): void {
    const card = this.board.get(cardId)
    // A draft that the person dismissed has no card yet.
    if (!card) return this.retryTask(cardId)
    const say = (tone: 'info' | 'error', text: string): void =>
      void this.addMessage(this.leadId, { kind: 'note', tone, text })
    // Any words would be taken for the answer.
    if (this.asksItself(card))
      say('info', `“${card.title}” waits for your answer, which is to be given on its card.`)
    else if (this.awaitsAnswer(card)) this.answerCard(cardId, 'Carry on')
    else if (card.landError && this.state.worktrees.has(cardId)) this.landAnew(cardId)
    else if (isFinished(card, this.state.tasks)) say('info', finishedNote(card.title))
    else if (this.isWorkElsewhere(card))
      void (card.column === 'review' ? this.carryOnLanding(cardId) : this.startFound(cardId))
    else if (this.isAgentCard(card)) {
      // The person wants it to run, whatever had blocked it and however often it has failed.
      this.startCard(this.saveCard({ id: cardId, blocked: undefined }), { now: true })
    } else say('error', `“${card.title}” has no agent to retry it. Assign one, or mark it done.`)
  },

  /** Has a card count as done, so that those go on that wait for it. */
  blockerDone(this: Office, cardId: string): void {
    const card = this.board.get(cardId)
    if (!card) {
      for (const { id, waiting } of this.board.waiting) {
        if (waiting?.on.includes(cardId)) this.unblockCard(id, [cardId])
      }
    } else if (this.awaitsAnswer(card)) this.closeParked(card)
    else this.userMoveCard(cardId, 'done')
  },

  /** Has a card go on without those that it waits for. */
  stopWaiting(this: Office, cardId: string): void {
    const card = this.board.get(cardId)
    const task = this.taskById(card?.taskId)
    if (!card?.waiting || task?.status !== 'waiting') return
    const { title, waiting } = card
    const { on, blocked } = waiting
    const blockedBy = card.blockedBy?.filter(id => !on.includes(id))
    this.saveCard({ id: cardId, blockedBy: blockedBy?.length ? blockedBy : undefined })
    this.updateTask(task, { after: undefined })
    this.note(task.fromId ?? this.leadId, `The user told “${title}” to stop waiting on ${this.titles(on)}.`)
    const which = blocked ? `, which ${IN_WORDS[blocked.reason].replace(/ it$/, ' this card')}` : ''
    const them = on.length === 1 ? 'it' : 'them'
    this.endWait(
      card,
      task,
      `You were waiting on ${this.titles(on)}${which}. The user says to go on without ${them}. Carry on with “${title}” as best you can, and say in your report what is missing.`,
    )
  },

  /** The person tries a task again that failed or that they had declined. One without a card gets its own. */
  retryTask(this: Office, taskId: string): void {
    const task = this.taskById(taskId)
    if (task?.status !== 'failed' && task?.status !== 'declined') return
    const own = this.cardForTask(taskId)
    // A run starts only its automatic cards again.
    if (own && this.autopilotEntry(own.id)?.tag === 'auto')
      return this.fixBlocker({ blockerId: `card:${own.id}`, fix: 'try-again' })
    if (own) return this.retryBlocker(own.id)

    const { agentId, fromId = this.leadId, title, brief, problem, solution, doneWhen, files, scope } = task
    if (!this.agents.has(agentId)) {
      const text = `“${title}” has no agent to retry it. Put it on the board and assign one.`
      return void this.addMessage(this.leadId, { kind: 'note', tone: 'error', text })
    }
    const sections = { problem, solution, doneWhen, files, scope }
    const card = this.saveCard({ title, description: brief, ...sections, assignee: agentId }, fromId)
    this.relinkDep(taskId, card.id)
    // Or a second press would make a second card.
    this.updateTask(task, { status: 'superseded', runOf: card.id })
    const text = `Trying “${title}” again, on a card of its own.`
    this.addMessage(this.leadId, { kind: 'note', tone: 'info', text })
    this.startFromBoard(card)
  },

  /** Whether a card's agent has a question of its own, and not just a reason to stop. */
  asksItself(this: Office, card: BoardCard | undefined): boolean {
    return card?.needsInput !== undefined && agentsQuestion(card.needsInput) !== undefined
  },

  /** Whether a card asks the person something that an answer settles. */
  awaitsAnswer(this: Office, { needsInput, taskId }: BoardCard): boolean {
    const isAboutWork = needsInput?.reason === 'conflict' || needsInput?.reason === 'elsewhere'
    return isAboutWork || (!!needsInput && this.taskById(taskId)?.status === 'input')
  },
}

const IN_WORDS: Readonly<Record<BlockerReason, string>> = {
  'needs input': 'stopped (needs input)',
  declined: 'stopped (declined)',
  interrupted: 'stopped (interrupted)',
  stopped: 'stopped (stopped)',
  failed: 'stopped (failed)',
  loop: "can't be done before it",
  'not running': "isn't running",
}

/** The shortest chain of ids from one to another, where `next` gives those that an id leads to. */
const pathBetween = (
  from: string,
  to: string,
  next: (id: string) => readonly string[],
): readonly string[] | undefined => {
  const reachedFrom = new Map<string, string | undefined>([[from, undefined]])
  for (const id of reachedFrom.keys()) {
    if (id === to) break
    for (const other of next(id)) if (!reachedFrom.has(other)) reachedFrom.set(other, id)
  }
  const pathTo = (id: string | undefined): string[] =>
    id === undefined ? [] : [...pathTo(reachedFrom.get(id)), id]
  return reachedFrom.has(to) ? pathTo(to) : undefined
}
