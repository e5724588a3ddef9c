/** What is written down and told when a task's run has ended: the changelog, the inbox, a notice, and the lead's news. */
import { accountProblem } from '../../../shared/accounts/apiErrors'
import { cutText } from '../../../shared/basics/cutText'
import { newId } from '../../../shared/basics/newId'
import type { BoardCard } from '../../../shared/board/board'
import type { ChangelogEntry } from '../../../shared/board/changelog'
import { addToInbox, inboxItemFor } from '../../../shared/tasks/inbox'
import type { InboxItem, Task } from '../../../shared/tasks/tasks'
import { isAnotherRun, wasStopped } from '../../../shared/tasks/taskStates'
import type { TurnResult } from '../agents/liveAgent'
import type { Office } from '../office'

const LONGEST_SUMMARY = 8000
const LONGEST_NOTE = 2000

export const taskReportsMethods = {
  /** Writes a finished task into the changelog. */
  logFinished(this: Office, task: Task, report: string): void {
    const workNotes = this.cardForTask(task.id)?.workNotes?.map(({ title, body, by }) => ({
      title,
      body,
      by,
    }))
    const checkout = this.state.worktrees.get(this.worktreeCardFor(task.id) ?? '')
    this.logEnd('finished', task, report, {
      files: this.changedBy(task.id) ?? [],
      ...(workNotes?.length && { workNotes }),
      ...(checkout && { diff: { branch: checkout.branch } }),
    })
  },

  logFailed(this: Office, task: Task, report: string): void {
    this.logEnd('failed', task, report)
  },

  logEnd(
    this: Office,
    kind: 'finished' | 'failed',
    { id: taskId, agentId, title, costUsd = 0, createdAt }: Task,
    report: string,
    work: Pick<ChangelogEntry, 'files' | 'workNotes' | 'diff'> = {},
  ): void {
    const card = this.cardForTask(taskId)
    try {
      this.logEntry({
        kind,
        agentId,
        cardId: card?.id,
        taskId,
        cardTitle: card?.title ?? title,
        sprintId: card?.sprintId,
        summary: cutText(report.trim(), LONGEST_SUMMARY),
        ...work,
        costUsd,
        startedAt: createdAt,
      })
    } catch (error) {
      console.error(`Couldn't add “${title}” to the changelog`, error) // A full disk must not keep work from ending.
    }
  },

  /** Tells the person that a card's run has ended, unless an Autopilot run stops to show what it finished. */
  notifyEnd(this: Office, { id, title }: BoardCard, { agentId }: Task, ok: boolean): void {
    const isShownLater = this.isInRun(id) && this.state.autopilot.checkpointMode !== 'none'
    if (ok && isShownLater) return
    const text = `${ok ? 'Finished' : 'Stopped'}: ${title}`
    this.emit({ type: 'attention', agentId, reason: ok ? 'finished' : 'stopped', text })
  },

  /** Puts a task's end into the inbox, and tells the lead of it. */
  tellEnd(this: Office, taskId: string, { ok, text }: TurnResult): void {
    const task = this.taskById(taskId)
    if (!task) return
    const { agentId, title, fromId = '', runOf } = task
    const card = this.cardForTask(taskId)
    const lead = this.agents.get(fromId) ?? this.agents.get(this.leadId)
    // Nobody is to try again what was deleted.
    if (runOf !== undefined && !card) {
      if (lead) this.note(lead.info.id, `The card of the task "${title}" was deleted, so work on it stopped.`)
      return
    }
    this.toInbox(
      inboxItemFor({
        id: newId(),
        at: Date.now(),
        taskId,
        cardId: card?.id,
        title: card?.title ?? title,
        agentId,
        ok,
        endedBy: task.endedBy,
        report: text,
      }),
    )
    if (!lead) return
    const update = this.updateText(task, { ok, text })
    const held = ok && card ? this.holdForReplan(card, text) : ''
    // Its chat hears a line of it (`jobsSince`).
    if (!held && ok && isAnotherRun(task)) return
    // Whoever did it themselves needs no turn to read their own report, and nobody one for what the person has stopped or
    // only they can mend.
    const needsNoTurn =
      lead.info.id === agentId ||
      (card && this.isInRun(card.id)) ||
      (!ok && (wasStopped(task) || accountProblem(text)))
    if (!held && needsNoTurn) {
      const isLong = update.length > LONGEST_NOTE
      return this.note(lead.info.id, isLong ? `${cutText(update, LONGEST_NOTE)}…` : update)
    }
    this.enqueue(lead, { prompt: [update, held].filter(Boolean).join('\n\n'), source: 'update' })
  },

  updateText(this: Office, task: Task, { ok, text }: TurnResult): string {
    const { id, agentId, title, outcome } = task
    const name = this.nameOf(agentId)
    return [
      `[Task update] ${name} ${ok ? 'finished' : 'failed'} the task "${title}" (id ${id}).`,
      ...(ok && outcome ? [`Card: ${outcome.note}.`] : []),
      ...(!ok && wasStopped(task) ? ['The user stopped it. Leave it until they ask for it.'] : []),
      `Their report:\n${text}`,
    ].join('\n\n')
  },

  /** Adds an ended task to those that the person hasn't seen yet. */
  toInbox(this: Office, item: InboxItem): void {
    const items = addToInbox(this.state.taskInbox, item)
    this.state.taskInbox = items
    this.emit({ type: 'inbox', items })
    this.persist()
  },
}
