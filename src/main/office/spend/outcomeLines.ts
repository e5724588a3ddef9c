/** What the cost log keeps of how each task went, beside what its calls cost. */
import type { OutcomeRecord } from '../../../shared/accounts/costs'
import { rungLabel } from '../../../shared/accounts/ladder'
import { clip } from '../../../shared/basics/cutText'
import type { Task } from '../../../shared/tasks/tasks'
import { recordOutcome } from '../../accounts/costLog'
import { devMetering } from '../../accounts/metering'
import type { Office } from '../office'

/**
 * Cuts only the result of a failed or declined task; a parked card's question and the reason for a
 * move up are passed on whole.
 */
const LONGEST_DETAIL = 300

export const outcomeLinesMethods = {
  /** Notes a task's new status, when that ends or pauses its run. */
  statusOutcome(this: Office, task: Task): void {
    const { id, status, result } = task
    // A status without a branch here, such as 'queued', logs nothing; `escalate` logs a move up
    // the ladder itself.
    if (status === 'done') this.logOutcome(task, 'finished')
    else if (status === 'superseded') this.logOutcome(task, 'stopped', status)
    else if (status === 'failed' || status === 'declined') {
      this.logOutcome(task, status, undefined, result ? clip(result, LONGEST_DETAIL) : undefined)
    } else if (status === 'input') {
      // The reason is on the card, so its `needsInput` must be set before this runs, or the stop
      // is logged with neither reason nor question.
      const { reason, question } = this.cardForTask(id)?.needsInput ?? {}
      this.logOutcome(task, 'parked', reason, question)
    }
  },

  logOutcome(this: Office, task: Task, how: OutcomeRecord['how'], reason?: string, detail?: string): void {
    if (!devMetering()) return
    const { id: taskId, agentId, escalation, runOf } = task
    // Goes by the task passed in, so `escalate` hands over a copy with the new `escalation` to
    // have the step it moved to logged.
    const finalStep = this.taskModel(task).label
    // Without an `escalation`, both steps get the same label. A task that moved up without a
    // `start` has no start step.
    recordOutcome({
      how,
      reason,
      detail,
      taskId,
      cardId: this.cardForTask(taskId)?.id ?? runOf,
      projectId: this.projectId,
      project: this.projectName,
      agentId,
      agent: this.nameOf(agentId),
      startStep: escalation ? escalation.start && rungLabel(escalation.start) : finalStep,
      finalStep,
    })
  },
}
