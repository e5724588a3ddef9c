/** What a lead or the person adds to work that is handed out: to a draft, to a turn under way, or to finished work. */
import { HOUR } from '../../../shared/basics/durations'
import type { BoardCard } from '../../../shared/board/board'
import type { Task } from '../../../shared/tasks/tasks'
import { hearsComments, isUnderWay } from '../../../shared/tasks/taskStates'
import type { LiveAgent, TurnResult } from '../agents/liveAgent'
import type { Office } from '../office'

export const taskMessagesMethods = {
  /** Sends a follow-up to a task. Gives what the lead hears. */
  messageTask(this: Office, taskId: string, said: string): TurnResult {
    const text = said.trim()
    const task = this.taskById(taskId)
    const card = this.cardForTask(taskId)
    if (!task || (!card && task.status !== 'proposed')) {
      return { ok: false, text: `No task ${taskId} on the board.` }
    }
    const { title, agentId, status } = task
    const agent = this.agents.get(agentId)
    if (status === 'done') {
      if (card?.merging || (card && this.landing.has(card.id))) {
        return { ok: false, text: `“${title}” is being merged. Propose a follow-up with propose_task.` }
      }
      if (card && agent && Date.now() - (task.finishedAt ?? 0) < HOUR) {
        return this.reopen(card, task, agent, text)
      }
      return {
        ok: false,
        text: `“${title}” finished over an hour ago. Propose a follow-up with propose_task.`,
      }
    }
    if (status !== 'proposed' && !isUnderWay(task)) {
      return { ok: false, text: `“${title}” is ${status}. Propose new work with propose_task.` }
    }

    const isSent = agent !== undefined && this.tellNow(agent, task, text)
    if (card) this.addToCard(card, FOLLOW_UP, text, isSent)
    else this.addToTask(taskId, FOLLOW_UP, text, isSent)
    const name = this.nameOf(agentId)
    if (isSent) {
      return {
        ok: true,
        text: `Sent to ${name} in the turn it's running, and added to the card's brief.`,
      }
    }
    return {
      ok: true,
      text:
        status === 'running'
          ? `Added to the card's brief. ${name} couldn't take it mid-turn; tell the user if it has to change the work under way.`
          : `Added to “${title}”'s brief; ${name} gets it when the task starts.`,
    }
  },

  /** Adds a follow-up to the turn that works on the task now; gives whether one could take it. */
  tellNow(this: Office, { info, turn }: LiveAgent, { id: taskId, title }: Task, text: string): boolean {
    if (turn?.taskId !== taskId || !turn.input?.isOpen) return false
    const prompt = `[Follow-up from the lead on “${title}”]\n\n${text}`
    this.addToTurn(turn, { prompt, source: 'task', taskId }, prompt)
    this.addMessage(info.id, { kind: 'note', tone: 'info', text: `Follow-up from the lead: ${text}` })
    return true
  },

  /** Takes what the person says about a card's work to its agent, in a turn on that card: before it is finished, or again. */
  commentOnCard(this: Office, cardId: string, said: string): void {
    const text = said.trim()
    const card = this.board.get(cardId)
    if (!card || !text) return
    const way = hearsComments(card, this.state.tasks)
    if (way === 'back') return this.decideReview(cardId, 'send_back', text)
    const task = this.taskById(card.taskId)
    const agent = this.agents.get(task?.agentId ?? '')
    if (!way || way === 'card' || task?.status !== 'running' || !agent) {
      return this.addToCard(card, COMMENTS, text)
    }
    if (agent.turn?.taskId === task.id && this.steer(agent, text, text, {})) return
    // Its work is being looked at after the turn, and would be finished without this.
    const { id } = this.addMessage(agent.info.id, { kind: 'user', text, whileWorking: 'waiting' })
    const { id: taskId } = task
    this.enqueue(agent, { prompt: text, source: 'task', taskId, addedTo: taskId, waitingMessageId: id })
  },

  /** Has finished work go on. A review of it is over, and its checkout may have to be made anew. */
  reopen(this: Office, card: BoardCard, task: Task, { info }: LiveAgent, text: string): TurnResult {
    const { title } = task
    this.endReview(card.id)
    this.addToCard(card, FOLLOW_UP, text, true)
    this.saveCard({ id: card.id, doneNote: undefined, ...this.mergedPrPatch(card) })
    this.updateTask(task, { status: 'queued', finishedAt: undefined, endedDone: undefined })
    this.addMessage(info.id, { kind: 'note', tone: 'info', text: `Reopened “${card.title}”: ${text}` })
    const prompt = `[Follow-up from the lead on “${title}”, which you'd finished]\n\n${text}\n\nCarry on with the card.`
    void this.prepareAndEnqueue(task, { prompt })
    return {
      ok: true,
      text: `“${title}” had finished; reopened it with your message. ${info.name} picks it up in the same session.`,
    }
  },
}

const FOLLOW_UP = 'Follow-up'
const COMMENTS = 'Review comments'
