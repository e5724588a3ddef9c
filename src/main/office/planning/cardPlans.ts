/**
 * A card that was added with nobody on it is planned in the background. What comes of that stands on the card, not in
 * a chat: a draft for a teammate, or a line that the person answers.
 */
import { createHash } from 'node:crypto'
import { isAcp } from '../../../shared/accounts/plans'
import { assertNever } from '../../../shared/basics/assertNever'
import { unique } from '../../../shared/basics/lists'
import type { BoardCard, CardPlan } from '../../../shared/board/board'
import { briefFrom } from '../../../shared/board/briefs'
import { difficultyOfSize } from '../../../shared/board/jobs'
import type { FieldsOf } from '../../../shared/channels/actions'
import {
  type CardPlanAnswer,
  cardPlanPrompt,
  checkAnswer,
  planCandidates,
  takesMerge,
} from '../../../shared/planning/cardPlans'
import { isUnderWay } from '../../../shared/tasks/taskStates'
import type { Office } from '../office'
import { fromCard } from '../tasks/cardBriefs'

const MOST_AT_ONCE = 2

/** An answer that was accepted, with the card and the one it names as the planner read them. */
type Accepted = {
  readonly answer: CardPlanAnswer
  readonly read: readonly (BoardCard | undefined)[]
}

export const cardPlansMethods = {
  /** Puts a card in line for the planner. With `skipCheck` the person has chosen to keep it as work of its own. */
  planCard(this: Office, cardId: string, skipCheck = false): void {
    const card = this.board.get(cardId)
    if (!card || isTaken(card)) return
    // Only Claude Code runs a session on the side.
    if (isAcp(this.mustGet(this.leadId).config)) return this.planCardInChat(card)
    if (isInPool(this, cardId)) return
    putInLine(this, cardId, skipCheck)
    this.pumpCardPlans()
  },

  planCardInChat(this: Office, { id, title, description }: BoardCard): void {
    this.addMessage(this.leadId, { kind: 'user', text: `Plan “${title}” and give it to the right person.` })
    const prompt = [
      `A card was added to the board with no one on it: “${title}” (card ${id}).`,
      description.trim() || '(No brief yet.)',
      `Pick the specialist who owns this kind of work and call propose_task with cardId "${id}", so that the proposal takes over this card instead of adding a new one. Keep its Problem / Solution / Done when, and sharpen them where they are vague. If no one fits, say so in one line.`,
    ].join('\n\n')
    this.enqueue(this.mustGet(this.leadId), { prompt, source: 'user', purpose: 'plan' })
  },

  /** Saves a card's plan, or takes it away. A card that is gone stays gone. */
  setPlan(this: Office, cardId: string, plan: CardPlan | undefined): void {
    const card = this.board.get(cardId)
    if (!card || card.plan === plan || this.disposed) return
    const others = this.state.cardsInPlanning.filter(id => id !== cardId)
    this.state.cardsInPlanning = isPlanning(plan) ? [...others, cardId] : others
    this.persist()
    this.saveCard({ id: cardId, plan }, this.leadId)
  },

  /** Starts planners for the cards in line, while there is room. */
  pumpCardPlans(this: Office): void {
    for (const [cardId, { skipCheck }] of this.cardPlanLine) {
      if (this.disposed || this.cardsBeingPlanned.size >= MOST_AT_ONCE) return
      if (this.cardsBeingPlanned.has(cardId)) continue
      this.cardPlanLine.delete(cardId)
      this.cardsBeingPlanned.add(cardId)
      void this.runCardPlan(cardId, skipCheck)
        .catch((error: unknown) => {
          console.error(`Couldn't plan a card of ${this.projectName}`, error)
          fail(this, cardId, (error instanceof Error && error.message) || 'The planner stopped.')
        })
        .finally(() => {
          this.cardsBeingPlanned.delete(cardId)
          this.pumpCardPlans()
        })
    }
  },

  /**
   * At opening: plans the cards again whose planning the last quit cut off. What another computer began came with the
   * board's file, from anybody, and costs nothing here until the person asks for it.
   */
  resumeCardPlans(this: Office): void {
    const own = new Set(this.state.cardsInPlanning)
    this.state.cardsInPlanning = []
    for (const { id, plan } of this.board.list) {
      if (!isPlanning(plan)) continue
      if (own.has(id)) planAgain(this, id)
      else fail(this, id, 'The planner stopped.')
    }
  },

  /** Plans one card from start to end. */
  async runCardPlan(this: Office, cardId: string, skipCheck: boolean): Promise<void> {
    const card = this.board.get(cardId)
    if (!card || isTaken(card)) return this.setPlan(cardId, undefined)
    const stop = this.budgetStop()
    if (stop) return fail(this, cardId, stop.short)
    this.setPlan(cardId, { status: 'planning', at: Date.now() })

    const { error, accepted } = await askPlanner(this, card, skipCheck)
    if (this.disposed) return
    const now = this.board.get(cardId)
    if (!now || isTaken(now)) return this.setPlan(cardId, undefined)
    if (!accepted) return fail(this, cardId, error ?? 'The planner finished without a plan.')
    return this.applyCardPlan(now, accepted)
  },

  applyCardPlan(this: Office, card: BoardCard, { answer, read }: Accepted): void {
    const { outcome, merged, note = '' } = answer
    const said = { reason: answer.reason?.trim() ?? '', at: Date.now() }
    const settle = (plan: CardPlan): void => this.setPlan(card.id, plan)
    if (outcome === 'new') return draftFor(this, card, answer)
    if (outcome === 'no-fit') return settle({ status: 'no-fit', ...said })
    const target = this.board.get(answer.cardId)
    if (!target) return putInLine(this, card.id, false)
    switch (outcome) {
      case 'duplicate':
        return settle({ status: 'duplicate', of: target.id, ...said })
      case 'done':
        return settle({ status: 'done', by: target.id, ...said })
      case 'merge':
        return merged && settle({ status: 'merge', into: target.id, merged, read: digestOf(read), ...said })
      case 'follow-up':
        this.sendFollowUp(target, card, note)
        return giveWay(this, card, target)
      default:
        return assertNever(outcome)
    }
  },

  /** Passes all that a new card says to the card under way that it belongs to. */
  sendFollowUp(this: Office, target: BoardCard, { title, description }: BoardCard, note: string): void {
    const task = this.taskById(target.taskId)
    const body = `${note.trim()}\n\n${description.trim()}`.trim()
    if (
      task &&
      isUnderWay(task) &&
      this.messageTask(task.id, `From “${title}”, added to the board: ${body}`).ok
    )
      return
    this.saveWorkNote(target, { title: `Follow-up: ${title}`, body }, this.leadId)
  },

  /** The person answers the line on a card. */
  decideCardPlan(this: Office, cardId: string, choice: FieldsOf<'card_plan_decide'>['choice']): void {
    const card = this.board.get(cardId)
    if (!card?.plan) return
    if (choice === 'delete') return this.deleteCard(cardId)
    if (choice === 'keep' || choice === 'retry') return planAgain(this, cardId, choice === 'keep')
    if (card.plan.status !== 'merge') return

    const { into, merged, read } = card.plan
    const target = this.board.get(into)
    const { tasks } = this.state
    if (!target || !takesMerge(target, tasks) || !takesMerge(card, tasks))
      return planAgain(this, cardId, true)
    // The merged brief would wipe out what either card has been given since.
    if (read !== undefined && read !== digestOf([card, target])) return planAgain(this, cardId)
    const files = unique([target.files, card.files, merged.files].flatMap(each => each ?? []))
    const { problem, solution, doneWhen } = merged
    this.saveCard({ id: into, problem, solution, doneWhen, ...(files.length && { files }) }, this.leadId)
    giveWay(this, card, target)
  },
}

const isPlanning = (plan: CardPlan | undefined): boolean =>
  plan?.status === 'queued' || plan?.status === 'planning'

/** Whether somebody has the card, or a task does. */
const isTaken = ({ taskId, assignee }: BoardCard): boolean => Boolean(taskId || assignee)

const isInPool = (office: Office, cardId: string): boolean =>
  office.cardsBeingPlanned.has(cardId) || office.cardPlanLine.has(cardId)

const putInLine = (office: Office, cardId: string, skipCheck: boolean): void => {
  office.setPlan(cardId, { status: 'queued', at: Date.now() })
  office.cardPlanLine.set(cardId, { skipCheck })
}

const planAgain = (office: Office, cardId: string, skipCheck = false): void => {
  if (isInPool(office, cardId)) return
  office.setPlan(cardId, undefined)
  office.planCard(cardId, skipCheck)
}

const fail = (office: Office, cardId: string, error: string): void =>
  office.setPlan(cardId, { status: 'failed', error, at: Date.now() })

const askPlanner = async (
  office: Office,
  card: BoardCard,
  skipCheck: boolean,
): Promise<{ readonly error?: string | undefined; readonly accepted?: Accepted | undefined }> => {
  const { board, state } = office
  const candidates = planCandidates(card, board.list, Date.now())
  const team = office.reportsOf(office.leadId).map(({ info: { id, name, role } }) => ({ id, name, role }))
  if (!team.length && (skipCheck || !candidates.length)) {
    // Nobody could take it, and no other card could have it: only one answer is left, and a planner would be paid for it.
    return { accepted: { answer: { outcome: 'no-fit' }, read: [] } }
  }
  const scene = { cardId: card.id, board, tasks: state.tasks, teamIds: team.map(({ id }) => id), skipCheck }
  const known = new Map([card, ...candidates].map(each => [each.id, each]))
  let accepted: Accepted | undefined
  const error = await office.cardPlanAsk(office, {
    prompt: cardPlanPrompt(card, candidates, state.tasks, team, { skipCheck }),
    card,
    candidates,
    team,
    skipCheck,
    read: cardId => {
      const found = board.get(cardId)
      if (found) known.set(cardId, found)
      return found
    },
    submit: answer => {
      const problem = accepted ? 'Already answered.' : checkAnswer(answer, scene)
      const { cardId = '' } = answer
      if (!problem) accepted = { answer, read: [known.get(card.id), known.get(cardId) ?? board.get(cardId)] }
      return problem
    },
    isAnswered: () => accepted !== undefined,
  })
  return { error, accepted }
}

/** New work: a draft for the teammate takes the card over. */
const draftFor = (office: Office, card: BoardCard, answer: CardPlanAnswer): void => {
  const { agent: agentId = '', problem, solution, doneWhen, size, kind, suggest = 'todo' } = answer
  const files = answer.files?.length ? answer.files : card.files
  const sections = { problem, solution, doneWhen, files, scope: answer.scope ?? card.scope ?? 'app' }
  office.setPlan(card.id, undefined)
  office.createTask(
    {
      ...sections,
      agentId,
      fromId: office.leadId,
      title: answer.title?.trim() || card.title,
      brief: briefFrom({ ...sections, context: fromCard(card) }),
      difficulty: answer.difficulty ?? difficultyOfSize(size),
      size,
      kind,
      suggest,
      cardId: card.id,
    },
    { quiet: true },
  )
}

/** Deletes a card whose work another has taken. What waited for it waits for that one, unless that makes a loop. */
const giveWay = (office: Office, card: BoardCard, target: BoardCard): void => {
  if (!office.mergeWouldLoop(target.id, [card.id])) office.relinkDep(card.id, target.id)
  office.deleteCard(card.id)
}

/** Stands for what some cards say. */
export const digestOf = (cards: readonly (BoardCard | undefined)[]): string => {
  const texts = cards.map(
    card => card && [card.title, card.description, card.problem, card.solution, card.doneWhen],
  )
  return createHash('sha256').update(JSON.stringify(texts)).digest('base64url').slice(0, 16)
}
