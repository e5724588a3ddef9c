/** The way back for a card that stopped for the person: an answer settles it, or becomes its agent's next turn. */
import { clip, cutText } from '../../../shared/basics/cutText'
import {
  type BoardCard,
  type CardInput,
  stoppedForOldFailure,
  LEGACY_PARK_OPTIONS,
  parkChoice,
  type ParkOption,
} from '../../../shared/board/board'
import { agentsQuestion } from '../../../shared/board/agentsQuestion'
import { NOT_MERGED_NOTE } from '../../../shared/board/doneNotes'
import { permissionWhat } from '../../../shared/permissions/askWords'
import { branchParkChoice } from '../../../shared/git/workBranch'
import { LONGEST_ANSWER } from '../../../shared/tasks/ownerAnswers'
import type { Task } from '../../../shared/tasks/tasks'
import type { Office } from '../office'
import { isOwnBudget } from '../turns/claude/turnResult'
import { BY_ITSELF } from './needs'
import { isAutomatic } from './parks'

type Answering = {
  /** The manager who answered in the person's place. */
  readonly manager?: string | undefined
  /** When the card stopped with the question that this answers; an answer that comes too late counts for nothing. */
  readonly since?: number | undefined
  /** What held the card back is over, such as a plan's limit. Nobody has answered anything. */
  readonly byItself?: boolean
}

const ANSWERS_KEPT = 10
const LONGEST_OUTCOME = 60

export const answersMethods = {
  /** Takes the answer to what a card stopped for: one of its choices, or free text. */
  answerCard(this: Office, cardId: string, said: string, answering: Answering = {}): void {
    const { since, byItself } = answering
    const answer = said.trim()
    const card = this.board.get(cardId)
    const input = card?.needsInput
    const task = this.taskById(card?.taskId)
    if (!card || !input || !answer || (since !== undefined && since !== input.since)) return
    if (input.reason === 'elsewhere') return this.answerElsewhere(card, answer)
    if (this.isConflictParked(card)) return this.answerConflict(card, answer)
    if (task?.status !== 'input' || !this.agents.has(task.agentId)) return
    if (input.reason === 'branch') {
      const choice = branchParkChoice(answer)
      if (!choice) return
      this.settlePark(card, task, answer)
      return void this.answerBranchPark(card, task, choice)
    }
    const choice = choiceOf(input, answer)
    this.settlePark(card, task, answer, { choice, byItself })
    if (choice === 'Back to To do') this.sendBack(card, task, input)
    else if (choice === 'Stop, unfinished') this.closeUnfinished(card, task, input)
    else this.runAgain(card, task, input, answer, answering)
  },

  /** Closes a parked card unfinished. As an answer to its agent's own question, the same words would go to the agent. */
  closeParked(this: Office, card: BoardCard): void {
    const { needsInput } = card
    const task = this.taskById(card.taskId)
    if (needsInput && (!task || task.status === 'done')) return this.answerConflict(card, 'Stop, unfinished')
    if (!needsInput || !task) return
    this.settlePark(card, task, 'Stop, unfinished')
    this.closeUnfinished(card, task, needsInput)
  },

  /** Takes a card's question away, and says in the chat what became of it. */
  settlePark(
    this: Office,
    { id }: BoardCard,
    task: Task,
    answer: string,
    { choice, byItself }: Pick<Answering, 'byItself'> & { readonly choice?: ParkOption | undefined } = {},
  ): void {
    this.emit({ type: 'attention_resolved', key: `card:${id}` })
    const said = choice === 'Allow once' ? 'Allowed once' : `Answered: ${clip(answer, LONGEST_OUTCOME)}`
    this.resolveNeeds(task.id, byItself ? BY_ITSELF : said)
    this.saveCard({ id, needsInput: undefined })
  },

  sendBack(this: Office, { id, title }: BoardCard, task: Task, { question }: CardInput): void {
    this.updateTask(task, { status: 'failed', endedBy: 'person', result: 'You sent it back.' })
    if (this.board.get(id)?.column !== 'todo') this.moveCard(id, 'todo')
    this.note(task.fromId ?? this.leadId, `The user sent “${title}” back to To do (${question}).`)
    this.pumpSoon()
  },

  closeUnfinished(this: Office, card: BoardCard, task: Task, { question }: CardInput): void {
    this.updateTask(task, { status: 'declined', result: 'You closed it.' })
    this.closeWith(card, 'Unfinished')
    this.note(
      task.fromId ?? this.leadId,
      `The user closed “${card.title}” without finishing it (${question}).`,
    )
  },

  /** The answer is the next thing that the card's agent hears. It never interrupts a turn. */
  runAgain(
    this: Office,
    { id: cardId, title }: BoardCard,
    task: Task,
    input: CardInput,
    answer: string,
    { manager, byItself }: Answering,
  ): void {
    const agent = this.mustGet(task.agentId)
    const { reason } = input
    if (reason === 'review') this.saveCard({ id: cardId, reviewCycles: 0 })
    // What stopped a whole team's work says nothing of this card's own budget.
    if (reason !== 'budget' || isOwnBudget(input.question)) this.freshStart(task, reason)
    const { allowOnce = [], blockedCall, heldReport } = task
    const isAllowed = blockedCall !== undefined && allowsCall(input, answer)
    if (isAllowed) this.updateTask(task, { allowOnce: [...allowOnce, blockedCall] })
    if (heldReport !== undefined) this.updateTask(task, { heldReport: undefined })
    const isAccepted = stoppedForOldFailure(input) && parkChoice(answer) === 'Finish it anyway'
    const question = agentsQuestion(input)
    if (question !== undefined) {
      this.keepAnswer(cardId, question, answer)
      const from = task.fromId ?? this.leadId
      if (reason !== 'permission' && !manager && from !== task.agentId) {
        this.note(
          from,
          `The user answered ${agent.info.name}'s question on “${title}”. They asked: ${question} The user's answer: ${answer}`,
        )
      }
    }
    this.updateTask(task, { status: 'queued', ...(agent.running && { answeredMidTurn: true }) })
    if (reason !== 'usage-limit' && !byItself) {
      const text = manager ? `${manager} answered: ${answer}` : `Answer for “${title}”: ${answer}`
      this.addMessage(task.agentId, { kind: 'note', tone: 'info', text, keep: true })
    }
    const prompt = answerPrompt(title, input, answer, manager)
    // The work is done, so only what follows it was held back.
    const isEnded = (isAllowed || isAccepted) && heldReport !== undefined
    const ended = isEnded ? { text: heldReport, isDone: true } : undefined
    this.enqueueNext(agent, { prompt, source: 'task', taskId: task.id, answersCard: cardId, ended })
    if (isAccepted) this.acceptFailure(task, input)
    this.soon(() => this.pumpAutopilot())
  },

  /** Keeps an answer on the card, for its later runs and its reviewer. */
  keepAnswer(this: Office, id: string, question: string, answer: string): void {
    const { ownerAnswers = [] } = this.board.get(id) ?? {}
    const kept = {
      question: cutText(question, LONGEST_ANSWER),
      answer: cutText(answer, LONGEST_ANSWER),
      at: Date.now(),
    }
    this.saveCard({ id, ownerAnswers: [...ownerAnswers, kept].slice(-ANSWERS_KEPT) })
  },

  /** Finished work that couldn't land goes back, is closed as it is, or is landed again. */
  answerConflict(this: Office, card: BoardCard, answer: string): void {
    const { id, taskId = '' } = card
    const choice = parkChoice(answer)
    this.emit({ type: 'attention_resolved', key: `card:${id}` })
    this.resolveNeeds(taskId, `Answered: ${clip(answer, LONGEST_OUTCOME)}`)
    this.saveCard({ id, needsInput: undefined, landTries: undefined })
    if (choice === 'Back to To do') {
      this.moveCard(id, 'todo')
      this.pumpSoon()
    } else if (choice === 'Stop, unfinished') {
      // Without its branch on it, the computer that has the work doesn't take it for approved.
      if (this.isWorkElsewhere(card)) this.saveCard({ id, branch: undefined })
      this.closeWith(card, NOT_MERGED_NOTE)
    } else {
      const theirs = this.state.worktrees.get(id)?.theirs
      if (theirs) this.changeCheckout(id, { theirs: { ...theirs, isOver: true } })
      void this.carryOnLanding(id)
    }
  },
}

/** The choice that an answer is. To a question of the agent's, "Close" can be an answer like any other. */
export const choiceOf = (input: CardInput, answer: string): ParkOption | undefined => {
  if (!isAutomatic(input)) return undefined
  const isOldName = LEGACY_PARK_OPTIONS.has(answer.toLowerCase())
  return isOldName && agentsQuestion(input) !== undefined ? undefined : parkChoice(answer)
}

/** Whether an answer lets the step run once that the card stopped for. */
const allowsCall = (input: CardInput, answer: string): boolean =>
  input.reason === 'destructive'
    ? parkChoice(answer) === 'Allow once'
    : input.reason === 'permission' && agentsQuestion(input) === undefined && answer === 'Allow'

/** What the agent is told. */
const answerPrompt = (
  title: string,
  input: CardInput,
  answer: string,
  manager: string | undefined,
): string => {
  const { reason, question, pending } = input
  const asked = agentsQuestion(input)
  if (asked !== undefined) {
    const who = manager ? `${manager}, your manager,` : 'The user'
    const opening =
      reason === 'asked'
        ? `${who} answered your question about “${title}”.`
        : reason === 'unfinished'
          ? `${who} answered the question that your last turn on “${title}” ended with.`
          : `${who} answered what you asked on “${title}”, which had stopped waiting for them.`
    const answered = manager ? `The answer: ${answer}` : `Their answer: ${answer}`
    return `${opening}\n\nYou asked: ${asked}\n${answered}\n\nCarry on with the card.`
  }
  if (reason === 'usage-limit') {
    return `The usage limit has reset. Continue “${title}” where you left off.`
  }
  if (reason === 'destructive' && parkChoice(answer) === 'Allow once') {
    return `The user allowed it once: ${question} Run that again and carry on with “${title}”.`
  }
  if (pending && (answer === 'Allow' || answer === "Don't allow")) {
    const { what } = permissionWhat(pending)
    return answer === 'Allow'
      ? `The user said yes to the step you had stopped for on “${title}”: ${what}. It's allowed now: do it again and carry on.`
      : `The user said no to the step you had stopped for on “${title}”: ${what}. Carry on without it, or find another way.`
  }
  const words = reason !== 'permission' && parkChoice(answer) ? '' : `\n\nThe user's note: ${answer}`
  return `The user asks you to carry on with “${title}”. It had stopped: ${question}${words}`
}
