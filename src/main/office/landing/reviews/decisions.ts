/** The owner's own word on finished work. It ends a review that still runs. */
import type { BoardCard } from '../../../../shared/board/board'
import { appendSection } from '../../../../shared/board/briefs'
import { NOT_CHECKED_NOTE, NOT_MERGED_NOTE } from '../../../../shared/board/doneNotes'
import { personName } from '../../../../shared/board/people'
import type { FieldsOf } from '../../../../shared/channels/actions'
import { canApprove } from '../../../../shared/landing/outcome'
import type { Task } from '../../../../shared/tasks/tasks'
import { isFinished } from '../../../../shared/tasks/taskStates'
import type { Office } from '../../office'
import { endCall, tellLead } from '../telling'

export const decisionsMethods = {
  /** `by` is a teammate who has reviewed the work on another computer. */
  decideReview(
    this: Office,
    cardId: string,
    decision: FieldsOf<'card_review'>['decision'],
    note = '',
    by = 'me',
  ): void {
    const card = this.board.get(cardId)
    if (!card) return
    const task = this.taskById(card.taskId)
    if (!task) {
      if (decision === 'approve' && this.landCopied(card)) return
      return this.decideForTeammate(card, decision, note)
    }
    const isParked = card.needsInput?.reason === 'review' && task.status === 'input'
    if (decision === 'approve' && isParked) this.useAsItIs(card, task)
    else if (!isFinished(card, this.state.tasks)) return
    else if (decision === 'send_back') this.sendWorkBack(card, task, note.trim(), by)
    else if (card.column !== 'review') return
    else if (decision === 'approve') this.approveWork(card, task, by)
    else this.closeWork(card, task)
    this.pumpSprints()
  },

  /** The owner takes work that never passed. That lands nothing. */
  useAsItIs(this: Office, card: BoardCard, task: Task): void {
    const { id, title } = card
    endCall(this, card)
    this.saveCard({ id, needsInput: undefined })
    this.updateTask(task, { status: 'done' })
    this.closeWith(card, NOT_CHECKED_NOTE)
    this.note(this.leadId, `The user used “${title}” as it is, without the reviewer's OK.`)
    this.tellUnmerged(card)
  },

  sendWorkBack(this: Office, card: BoardCard, task: Task, note: string, by: string): void {
    const { id, title, description } = card
    const { agentId, fromId, added } = task
    const focused = this.reviewsFocused()
    endCall(this, card)
    this.endReview(id)
    this.callOffLanding(id)
    const failed = this.saveCard({
      id,
      review: { verdict: 'fail', notes: note, by, at: Date.now() },
      landError: undefined,
      ...(focused && { forOwner: true as const }),
      ...this.mergedPrPatch(card),
      ...(note && { description: appendSection(description, 'Review notes (sent back)', note) }),
    })
    // What was said while the work ran goes along to the next run, and this may take it back.
    if (note && added) this.updateTask(task, { added: [...added, note] })
    if (focused && note && this.agents.has(agentId)) this.addMessage(agentId, { kind: 'user', text: note })
    if (!this.startCard(failed, { now: true, reason: 'send-back' })) {
      // There the owner is asked who should do it; in Review it would only be offered for approval again.
      if (focused) this.moveCard(id, 'todo')
      // It has failed too often, which the chat says already.
      if (this.board.get(id)?.blocked) return
      return tellLead(this, 'error', `“${title}” has no agent to send it back to. Assign one on the card.`)
    }
    this.note(fromId ?? this.leadId, `${whoIs(by)} sent “${title}” back${note ? `: ${note}` : '.'}`)
    if (!focused) return
    this.countTrust(agentId, -1)
    if (note)
      this.noteCorrection({ agentId, said: note, what: `The owner sent back “${title}”`, chatId: agentId })
  },

  approveWork(this: Office, card: BoardCard, { agentId, fromId }: Task, by: string): void {
    const { id, title, review } = card
    const record = this.state.worktrees.get(id)
    // A second press.
    if (!canApprove(card, this.state.worktrees)) return
    endCall(this, card)
    this.note(fromId ?? this.leadId, `${whoIs(by)} approved “${title}”.`)
    if (this.reviewsFocused()) {
      // What the owner had sent back counts only if it was checked since.
      if (review?.by !== 'me' || review.verdict === 'pass') this.countTrust(agentId, 1)
      this.soon(() => this.afterJobDone(card))
    }
    if (!record) return this.closeWith(card, 'Done · approved')
    this.vouchFor(id)
    void this.land(id)
  },

  closeWork(this: Office, card: BoardCard, { fromId }: Task): void {
    endCall(this, card)
    this.closeWith(card, this.state.worktrees.has(card.id) ? NOT_MERGED_NOTE : 'Closed')
    this.note(fromId ?? this.leadId, `The user closed “${card.title}” without approving it.`)
  },

  /** The owner wants finished work checked that no review has passed. */
  async haveItChecked(this: Office, id: string): Promise<void> {
    const card = this.board.get(id)
    const task = this.taskById(card?.taskId)
    if (!card || task?.status !== 'done' || (card.review && card.review.verdict !== 'fail')) return
    if (this.reviewStarts.has(id) || this.isToLand(id)) return
    if (card.column !== 'review') this.moveCard(id, 'review')
    await this.handToReview(this.board.get(id) ?? card, task, this.focusedReview(card, task, true))
  },
}

const whoIs = (by: string): string => (by === 'me' ? 'The user' : personName(by))
