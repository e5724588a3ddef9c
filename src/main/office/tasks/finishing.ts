/**
 * The end of a task's run: whether its work is really done, and all that follows from that. `taskReports.ts` has what
 * is written down and told about it.
 */
import type { WorktreeRecord } from '../../../shared/chat/work'
import { isActiveTask, type Task } from '../../../shared/tasks/tasks'
import { classifyEnding, UNFINISHED_OPTIONS } from '../../../shared/tasks/unfinished'
import { CheckoutUnready } from '../../git/checkouts/errors'
import { lockCheckout } from '../../git/checkouts/lock'
import { commitAll, hasUncommitted } from '../../git/checkouts/work'
import { refusal, type ToolReply } from '../../tools/toolReply'
import type { LiveAgent, Park, TurnResult } from '../agents/liveAgent'
import type { Triage } from '../landing/reviews/reviewers'
import type { Office } from '../office'
import { waitsAlready } from '../waiting/agentAsks'

export const finishingMethods = {
  /** An agent says how its card ends: with the work done, or with a question, which ends the turn. */
  async finishCard(
    this: Office,
    agent: LiveAgent,
    status: 'done' | 'needs_input',
    question = '',
    options: readonly string[] = [],
  ): Promise<ToolReply> {
    const work = this.turnWork(agent)
    if (!work) return refusal('finish_card is for a task on a card. In a chat, just reply.')
    const { task, card } = work
    const asked = question.trim()
    if (status === 'needs_input' && !asked) return refusal('needs_input needs the question for the user.')
    if (this.hasParked(agent)) return waitsAlready(card)
    if (status === 'done') {
      const running = agent.turn?.run?.running.map(work => this.nameOfWork(work)) ?? []
      if (running.length) return refusal(stillRuns(running))
      const checkout = this.state.worktrees.get(this.worktreeCardFor(task.id) ?? '')
      // Or its landing would send it back, for another turn.
      const why = checkout && (await whyUnready(checkout))
      if (why) return refusal(`${why} Then call finish_card again.`)
      this.updateTask(task, { endedDone: true })
      return { text: `Noted: “${card.title}” is done. End your turn with your short report.` }
    }
    agent.pendingPark = {
      reason: 'unfinished',
      question: asked,
      options: options.length ? options : UNFINISHED_OPTIONS,
    }
    this.endTurnAfter(agent, 'finish_card')
    const text = `“${card.title}” waits for the user's answer; this turn ends now, and you'll get the answer in a new turn on this card.`
    return { text }
  },

  /**
   * Ends a task's run, unless its work isn't done: then its card asks the person, or its agent has to fix something.
   * What is looked at for that can take minutes, in which the person may stop the task or move its card.
   */
  async finishTask(this: Office, taskId: string, result: TurnResult): Promise<void> {
    const task = this.taskById(taskId)
    // Whoever ended it before has said why.
    if (!task || !isActiveTask(task.status)) return
    const { endedDone, status, agentId } = task
    if (endedDone !== undefined) this.updateTask(task, { endedDone: undefined })
    if (!result.ok) return this.endTask(taskId, result)

    const agent = this.agents.get(agentId)
    // The person has said more about it since.
    if (agent?.queue.some(item => item.taskId === taskId && item.addedTo)) return
    this.markEnded(taskId, { text: result.text, isDone: endedDone === true })
    const signal = agent?.abort?.signal
    // A reply that was there before the stop counts as it is.
    const wasStopped = signal?.aborted === true
    const isOpen = (): boolean => !this.disposed && this.taskById(taskId)?.status === status
    const goesOn = (): boolean => isOpen() && (wasStopped || !signal?.aborted)
    let { text } = result
    if (agent && !wasStopped) {
      const question = endedDone ? undefined : await this.openQuestion(task, result)
      if (question && goesOn()) return this.parkInput(taskId, question)
      this.markEnded(taskId, { text, isDone: true })
      const unseen = goesOn() ? await this.unseenRisk(agent, task) : undefined
      if (unseen && goesOn()) {
        this.updateTask(task, { heldReport: text })
        return this.parkInput(taskId, unseen)
      }
      const checks = goesOn() ? await this.checkWork(agent, task, signal) : undefined
      if (checks && !checks.ok && goesOn()) {
        const { isOld, attempt, command } = checks
        if (isOld ? this.parkOldFailure(task, checks, text) : this.fixOrPark(agent, task, checks)) return
        text += isOld
          ? `\n\n(The checks fail, as they do without this work: \`${command}\`.)`
          : `\n\n(Checks still fail after ${attempt} tries: \`${command}\`.)`
      }
    }
    if (goesOn()) await this.commitWork(task)
    if (goesOn()) this.noteMadeFiles(task)
    if (goesOn()) return this.endTask(taskId, { ok: true, text })
    if (isOpen()) this.endStopped(task)
  },

  /** Ends a task that the person stopped after its turn, while its work was being looked at. */
  endStopped(this: Office, { id, agentId }: Task): void {
    const isCleared = this.agents.get(agentId)?.isCleared
    if (!isCleared) this.addMessage(agentId, { kind: 'note', tone: 'error', text: STOPPED })
    this.endTask(id, { ok: false, text: STOPPED, isStopped: true })
  },

  /** The question with which an agent left its card unfinished, going by its report. */
  async openQuestion(this: Office, { id }: Task, { text }: TurnResult): Promise<Park | undefined> {
    const card = this.cardForTask(id)
    const ending = card && (await classifyEnding(card.title, text, this.onSide(this.endingAsk)))
    if (ending?.status !== 'needs_input') return undefined
    const { question, options = UNFINISHED_OPTIONS } = ending
    return { reason: 'unfinished', question, options }
  },

  /** Commits what a task did in its card's own checkout. */
  async commitWork(this: Office, { id, title }: Task): Promise<void> {
    const cardId = this.worktreeCardFor(id)
    const checkout = this.state.worktrees.get(cardId ?? '')
    if (!checkout) return
    try {
      await lockCheckout(checkout, () => commitAll(checkout, title))
    } catch {
      // Its review and its landing commit what is left, and say why they can't.
    }
  },

  /** The run is over: its card, the team and the person get to know. */
  endTask(this: Office, taskId: string, { ok, text, isStopped }: TurnResult): void {
    const task = this.taskById(taskId)
    if (!task) return
    if (ok) {
      this.learnFrom(task)
      this.logFinished(task, text)
    } else this.logFailed(task, text)
    const triage = ok ? this.readyReview(task) : undefined
    const result = withMoves(text, task)
    this.updateTask(task, {
      status: ok ? 'done' : 'failed',
      ...(isStopped && { endedBy: 'person' }),
      result,
      changedFiles: this.changedBy(taskId),
      ...(ok && { finishedAt: Date.now() }),
    })
    this.stopCodenavFor(task)
    this.endCard(taskId, { ok, text: result }, triage)
    this.tellEnd(taskId, { ok, text: result })
  },

  /** What the end of a task's run means for its card. */
  endCard(this: Office, taskId: string, { ok, text }: TurnResult, triage?: Triage): void {
    const ended = this.taskById(taskId)
    const card = this.cardForTask(taskId)
    if (!ended || !card) return
    this.checkTouches(card, ended)
    if (!ok) {
      this.runCardFailed(card, text)
      this.cardRunFailed(card, ended, text)
    }
    this.notifyEnd(card, ended, ok)
    // A run that failed has set the others of its bundle free already.
    const checked = ok && this.board.get(card.id)
    if (!checked) return
    this.handToReview(checked, ended, triage).catch((error: unknown) => {
      console.error(`Couldn't hand “${card.title}” to its reviewer`, error)
    })
    this.refreshOutcome(checked)
    this.settleBundle(checked, true, text)
  },
}

const stillRuns = (names: readonly string[]): string =>
  `This still runs and would end with the card: ${names.join(', ')}. End it, or end your reply to wait for it. Then call finish_card again.`

/** What an agent has to put right in its checkout before its work can land. */
const whyUnready = (checkout: WorktreeRecord): Promise<string | undefined> =>
  hasUncommitted(checkout).then(
    () => undefined,
    (error: unknown) => (error instanceof CheckoutUnready ? error.message : undefined),
  )

export const STOPPED = 'Stopped.'

/** A report with the stronger models that the task needed. */
const withMoves = (text: string, { escalation }: Task): string => {
  const moves = escalation?.moves.map(({ label, reason }) => `Moved up to ${label}: ${reason}`) ?? []
  return moves.length ? `${text}\n\n(${moves.join('; ')}.)` : text
}
