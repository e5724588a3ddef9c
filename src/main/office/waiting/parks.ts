/**
 * A card that can't go on without the person stops with a question, and its agent is free for other work. `answers.ts`
 * has the way back.
 */
import { agentsQuestion } from '../../../shared/board/agentsQuestion'
import { type BoardCard, type CardInput, isQuestion, PARK_OPTIONS } from '../../../shared/board/board'
import { outOfTurns, stuckWhy } from '../../../shared/tasks/progress'
import type { Task } from '../../../shared/tasks/tasks'
import { STRUGGLES } from '../../../shared/tasks/taskStates'
import type { Park } from '../agents/liveAgent'
import type { Office } from '../office'
import { REPLACED } from './needs'

/** How many blocks of turns a task uses at most before the person is asked. */
const BLOCKS = 4

export const parksMethods = {
  /**
   * Stops a task with a question on its card, unless it can get on without the person. A `quiet` stop isn't about this
   * task alone: nobody is notified, and nothing else is tried.
   */
  parkInput(this: Office, taskId: string, park: Park, { quiet = false } = {}): void {
    const task = this.taskById(taskId)
    if (!task) return
    if (task.endedDone !== undefined) this.updateTask(task, { endedDone: undefined })
    const end = park.reason === 'turns' ? outOfTurns(task) : undefined
    if (end === 'carry-on') return this.carryOn(task, { queue: true })
    if (end === 'check-in') return void this.checkIn(task, park, { quiet })
    const question = end ? turnsQuestion(end, this.settings.maxTurns) : park.question
    const card = this.cardForTask(taskId)
    if (!card) return this.updateTask(task, { status: 'failed', result: question })

    const asked = { ...park, question }
    if (quiet) return this.askOnCard(card, task, asked, { quiet })
    if (end !== 'ceiling' && this.escalate(card, task, asked)) return
    const retried = this.retryInRun(card, task, asked)
    if (retried === 'retried') return
    const decided = retried === 'failed' ? 'park' : this.decideOnPark(card, task, asked)
    if (decided !== 'done') this.askOnCard(card, task, asked, { quiet: decided === 'quiet' })
  },

  /** Puts a question on a card and in its agent's chat. */
  askOnCard(
    this: Office,
    { id: cardId, title }: BoardCard,
    { id: taskId, agentId, escalation }: Task,
    park: Park,
    { quiet }: { readonly quiet: boolean },
  ): void {
    const { reason, manager } = park
    const hasClimbed = escalation?.moves.length && STRUGGLES.has(reason)
    const question = hasClimbed
      ? `${park.question} (Already moved up to ${escalation.label}.)`
      : park.question
    // To a question of the agent's, "Carry on" would be the person's answer.
    const ways = PARK_OPTIONS.filter(way => way !== 'Carry on' || agentsQuestion(park) === undefined)
    const options = park.options ?? (isAutomatic(park) ? ways : undefined)
    // Before the task, whose change looks at what the card asks.
    this.saveCard({ id: cardId, needsInput: { ...park, question, options, since: Date.now() } })
    this.updateTask({ id: taskId }, { status: 'input', changedFiles: this.changedBy(taskId) })
    // The person hears of it when the manager has no answer.
    if (manager === 'asking') return
    this.resolveNeeds(taskId, REPLACED)
    const name = this.agents.get(agentId)?.info.name ?? 'The agent'
    const isAsked = isQuestion(park)
    this.addMessage(agentId, {
      kind: 'note',
      tone: isAsked ? 'info' : 'error',
      text: noteText(reason, name, title, question),
      needs: { taskId },
    })
    if (reason !== 'usage-limit' && !quiet) {
      const text = isAsked ? question : `Needs input: ${title}`
      this.emit({ type: 'attention', agentId, reason: 'needs_you', text, key: `card:${cardId}` })
    }
    // Another card can start in its place.
    this.pumpSoon()
  },

  /** Takes the turns of cards off all queues, and has the cards wait. An answer of the person's stays to be heard, and ended work to be finished. */
  parkQueued(this: Office, picks: (taskId: string) => boolean, why: string): void {
    for (const agent of this.agents.values()) {
      const answered = new Set(
        agent.queue.flatMap(({ answersCard, ended, taskId }) => ((answersCard ?? ended) && taskId) || []),
      )
      const parked = new Set(
        agent.queue.flatMap(({ taskId }) =>
          taskId && !answered.has(taskId) && this.cardForTask(taskId) && picks(taskId) ? taskId : [],
        ),
      )
      if (!parked.size) continue
      const dropped = agent.queue.filter(({ taskId }) => taskId && parked.has(taskId))
      agent.queue = agent.queue.filter(item => !dropped.includes(item))
      for (const id of parked) {
        this.keepUnheard(
          id,
          dropped.filter(({ taskId }) => taskId === id),
        )
        this.parkInput(id, { reason: 'budget', question: why }, { quiet: true })
      }
      this.refreshQueue(agent)
    }
  },
}

/** Whether the app stopped a card by itself, and not its agent's question or a plan that is used up. */
export const isAutomatic = ({ reason }: Pick<CardInput, 'reason'>): boolean =>
  reason !== 'asked' && reason !== 'usage-limit'

const turnsQuestion = (end: 'ceiling' | 'stuck', turns: number): string => {
  const used = end === 'ceiling' ? `Used ${BLOCKS * turns} turns` : stuckWhy(turns)
  return `${used}. Carry on gives it ${turns} more.`
}

/** `isParkNote` knows old notes by these words. */
const noteText = (reason: CardInput['reason'], name: string, title: string, question: string): string => {
  if (reason === 'asked') return `${name} asks about “${title}”: ${question}`
  if (reason === 'unfinished') return `${name} stopped on “${title}” to ask: ${question}`
  // A "yes" may be meant for something else in the chat, so it allows nothing, and the card would ask again.
  if (reason === 'destructive') return `“${title}”: ${question} To let it run, answer “Allow once”.`
  return `“${title}”: ${question}`
}
