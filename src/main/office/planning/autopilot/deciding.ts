/** Decide for me: a run answers its cards' questions itself, and sets aside what only the person may settle. */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { isCutForAgents } from '../../../../shared/agents/context'
import { newId } from '../../../../shared/basics/newId'
import type { BoardCard, CardInput } from '../../../../shared/board/board'
import type { AutopilotDecision } from '../../../../shared/planning/autopilot'
import { oneLine } from '../../../../shared/planning/cardLines'
import {
  decidePrompt,
  decisionLine,
  onPark,
  parseDecision,
  recommendedOption,
  SKIP_REASON,
} from '../../../../shared/planning/run/decisions'
import { isUnderWay, STALE } from '../../../../shared/tasks/taskStates'
import type { Task } from '../../../../shared/tasks/tasks'
import type { Park } from '../../agents/liveAgent'
import type { Office } from '../../office'
import { choiceOf } from '../../waiting/answers'

type Found = Pick<AutopilotDecision, 'answer' | 'why' | 'by'>

export const decidingMethods = {
  decidesFor(this: Office, { id }: BoardCard): boolean {
    return this.settings.autopilotNeeds === 'decide' && !this.workspace?.autopilotAskOnly && this.isInRun(id)
  },

  /** How a card's stop goes on: as usual, not at all, or without a notice since its answer follows shortly. */
  decideOnPark(this: Office, card: BoardCard, task: Task, park: Park): 'park' | 'done' | 'quiet' {
    if (!this.decidesFor(card)) return 'park'
    const step = onPark(park.reason, !this.autopilotEntry(card.id)?.turnRetries)
    if (step === 'leave') return 'park'
    if (step === 'retry') return this.retryInRun(card, task, park) === 'retried' ? 'done' : 'park'
    if (step === 'skip') {
      this.skipCard(card, SKIP_REASON[park.reason] ?? park.question)
      return 'done'
    }
    this.decideFor(card)
    return 'quiet'
  },

  decideFor(this: Office, { id, title }: BoardCard): void {
    this.whileSettling(id, () => this.decideQuestion(id)).catch((error: unknown) => {
      console.error(`Couldn't decide for “${title}”`, error) // Its question then waits for the person.
    })
  },

  /** Decides what waits already: the person has just asked for that, or the app was closed in the middle of it. */
  decideWaiting(this: Office): void {
    for (const { card } of this.openRunCards()) {
      const { reason, manager } = card.needsInput ?? {}
      const isQuestion = reason !== undefined && onPark(reason, false) === 'answer'
      // Git may have brought one that a teammate's agent asks.
      const isOurs = this.taskById(card.taskId)?.status === 'input'
      const isBeingAnswered = manager === 'asking' || this.settling.has(card.id)
      if (isQuestion && isOurs && !isBeingAnswered && this.decidesFor(card)) this.decideFor(card)
    }
  },

  /** Answers what a card has just stopped for, or skips the card when there is no answer to be had. */
  async decideQuestion(this: Office, cardId: string): Promise<void> {
    await nextTurn() // The question isn't on the card yet.
    const asking = this.board.get(cardId)
    const input = asking?.needsInput
    if (!asking || !input || this.disposed) return
    const { question, since } = input
    const earlier = this.state.autopilot.decisions?.find(
      decision => decision.cardId === cardId && decision.question === question && !decision.undone,
    )
    if (earlier) return this.answerCard(cardId, earlier.answer, { since })

    const found = await this.findAnswer(asking, input)
    const card = this.board.get(cardId)
    if (this.disposed || card?.needsInput?.since !== since) return
    // The run has ended, or the person wants to be asked after all. They may not have heard of the question yet.
    if (!this.decidesFor(card)) return this.callPerson(question, `card:${cardId}`)
    if (!found) return this.skipCard(card, "it asked something that couldn't be decided for you")
    const decision = { id: newId(), cardId, title: card.title, question, ...found, at: Date.now() }
    this.saveRun({ decisions: [...(this.state.autopilot.decisions ?? []), decision] })
    this.tell(`${decisionLine(decision)} (“${card.title}”)`)
    this.answerCard(cardId, found.answer, { since })
  },

  /** The recommended option, or else a model's choice. To close a card or send it back is the person's alone. */
  async findAnswer(
    this: Office,
    { title, description }: BoardCard,
    input: CardInput,
  ): Promise<Found | undefined> {
    const { question, options } = input
    const isUsable = (answer: string): boolean => (choiceOf(input, answer) ?? 'Carry on') === 'Carry on'
    const recommended = recommendedOption(options)
    if (recommended && isUsable(recommended)) {
      return { answer: recommended, why: "the question's recommended option", by: 'recommended' }
    }
    const prompt = decidePrompt({
      question,
      options,
      title,
      brief: description,
      goal: this.sprints.find(({ status }) => status === 'active')?.goal,
      instructions: this.instructionsFile(),
      facts: this.projectFacts(),
      plans: this.planDocs(),
    })
    const decided = parseDecision(await this.onSide(this.decideAsk)(prompt).catch(() => ''))
    return decided && isUsable(decided.answer) ? { ...decided, by: 'model' } : undefined
  },

  // What the person makes of a decision, also after its run has ended

  findDecision(this: Office, id: string): AutopilotDecision | undefined {
    const { autopilot: run } = this.state
    return [run, run.summary, ...(run.history ?? [])]
      .flatMap(holder => holder?.decisions ?? [])
      .find(decision => decision.id === id)
  },

  /** Changes every copy of a decision. */
  markDecision(this: Office, id: string, patch: Pick<AutopilotDecision, 'undone' | 'kept'>): void {
    const marked = <Holder extends { readonly decisions?: readonly AutopilotDecision[] }>(
      holder: Holder,
    ): Holder =>
      holder.decisions?.some(decision => decision.id === id)
        ? {
            ...holder,
            decisions: holder.decisions.map(each => (each.id === id ? { ...each, ...patch } : each)),
          }
        : holder
    const { decisions, summary, history } = marked(this.state.autopilot)
    this.saveRun({ decisions, summary: summary && marked(summary), history: history?.map(marked) })
  },

  /** Has a card be done again with the person's own answer. */
  undoDecision(this: Office, decisionId: string, said: string): void {
    const decision = this.findDecision(decisionId)
    const answer = said.trim()
    const found = this.board.get(decision?.cardId)
    if (!decision || decision.undone || !found || !answer) return
    const { id, title } = found
    if (this.landing.has(id)) {
      return this.tell(`“${title}” is landing right now. Give your answer again once it is done.`, 'error')
    }
    const task = this.taskById(found.taskId)
    this.stopWorkOn(found)
    if (task && (isUnderWay(task) || STALE.has(task.status)))
      this.supersede(found, task, 'reopened with your answer')

    const { question, answer: decided } = decision
    const { description, ownerAnswers = [] } = this.board.get(id) ?? found
    const own = `${answer} (instead of “${decided}”, which was decided for you)`
    this.saveCard({
      id,
      description: [description.trim(), '## Your answer', question, own].filter(Boolean).join('\n\n'),
      // They are kept cut to a length.
      ownerAnswers: ownerAnswers.filter(
        kept => !question.startsWith(kept.question) || !decided.startsWith(kept.answer),
      ),
      blocked: undefined,
      needsInput: undefined,
    })
    this.moveCard(id, 'todo')
    const { checked } = this.state.autopilot
    if (this.isInRun(id)) this.saveRun({ checked: checked?.filter(other => other !== id) })
    this.markDecision(decisionId, { undone: true })
    this.tell(`Reopened “${title}” with your answer: ${answer}`)
    this.pumpSoon()
  },

  /** Adds a decision to the project's facts, so that nobody has to ask again. */
  keepDecision(this: Office, decisionId: string): void {
    const decision = this.findDecision(decisionId)
    if (!decision || decision.kept || decision.undone) return
    this.saveProjectFacts(
      `${this.projectFacts().trimEnd()}\n- ${oneLine(`${decision.question} → ${decision.answer}`)}`,
    )
    this.markDecision(decisionId, { kept: true })
    if (isCutForAgents(this.projectFacts(), 'project')) {
      this.tell(
        `Your answer is saved, but the project's facts have become so long that agents aren't told the last of them. Ask ${this.managerName()} to shorten them.`,
        'error',
      )
    }
  },
}
