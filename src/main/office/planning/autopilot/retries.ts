/** A run gives a card one more go by itself: one after an error, and one after it ran out of turns or went in circles. */
import { accountProblem } from '../../../../shared/accounts/apiErrors'
import { CLAUDE } from '../../../../shared/accounts/plans'
import { cutText } from '../../../../shared/basics/cutText'
import type { Timestamp } from '../../../../shared/basics/timestamp'
import type { BoardCard } from '../../../../shared/board/board'
import { retryTiming } from '../../../../shared/planning/autopilotFixes'
import { RAN_OUT } from '../../../../shared/planning/run/blockers'
import type { Task } from '../../../../shared/tasks/tasks'
import { wasStopped } from '../../../../shared/tasks/taskStates'
import type { Park } from '../../agents/liveAgent'
import type { Office } from '../../office'

const LONGEST_ERROR = 200
/** A timer may come a moment early. */
const MARGIN_MS = 50

export const retriesMethods = {
  /** Gives a run's card that would stop a fresh session instead; after that one, it has failed. */
  retryInRun(this: Office, card: BoardCard, task: Task, park: Park): 'retried' | 'failed' | undefined {
    const entry = this.autopilotEntry(card.id)
    const agent = this.agents.get(task.agentId)
    if (!entry || !agent || (park.reason !== 'turns' && park.reason !== 'loop')) return undefined
    const words = RAN_OUT[park.reason]
    if (entry.turnRetries) {
      this.changeEntry(card.id, { failed: `${words}, even after one more try.` })
      return 'failed'
    }
    const { label } = this.taskModel(task)
    const prompt = this.stuckHandoff(card, task, park, {
      from: label,
      to: label,
      reason: this.struggleWhy(task, park),
    })
    this.freshStart(task, park.reason)
    this.updateTask(task, { status: 'queued' })
    const text = `“${card.title}”: ${words.toLowerCase()}. Autopilot gave it one more go.`
    this.addMessage(task.agentId, { kind: 'note', tone: 'info', text, technical: true })
    this.enqueueNext(agent, { prompt, source: 'task', taskId: task.id, fresh: true, purpose: 'handoff' })
    this.changeEntry(card.id, { turnRetries: 1 })
    return 'retried'
  },

  /** Takes in that a card's task failed. What only the account can mend pauses the run, and costs the card nothing. */
  runCardFailed(this: Office, { id, title, taskId }: BoardCard, text: string): void {
    const entry = this.autopilotEntry(id)
    const error = text.trim()
    const task = this.taskById(taskId)
    if (!entry || (task && wasStopped(task))) return
    const failedAt = Date.now()
    if (accountProblem(error)) {
      this.changeEntry(id, { failedAt })
      const agent = this.agents.get(task?.agentId ?? '')
      this.holdService(error, agent ? this.runtimeOf(agent) : CLAUDE)
    } else if (entry.retries) {
      const what = cutText(error.replace(/^Error:\s*/, ''), LONGEST_ERROR)
      this.changeEntry(id, { failedAt, failed: `It stopped with an error, even after one more try: ${what}` })
    } else {
      this.changeEntry(id, { failedAt, retries: 1 })
      this.tellTechnical(`“${title}” stopped with an error. Autopilot will try it once more.`)
    }
  },

  /** Pumps again when a card that failed may start again. That pump asks for the next one. */
  retryLater(this: Office, failedAt: Timestamp): void {
    if (this.timers.has('run retry')) return
    const ms = Math.max(0, failedAt + retryTiming.gapMs + MARGIN_MS - Date.now())
    this.setTimer('run retry', ms, () => this.pumpAutopilot())
  },
}
