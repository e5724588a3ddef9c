/**
 * Reviews between the computers of a team. Finished work lies on the computer that did it, and a person elsewhere
 * decides on it: the card carries the decision there.
 */
import { type BoardCard, inColumn } from '../../../../shared/board/board'
import { needsMyReview, reviewerOf } from '../../../../shared/board/people'
import type { FieldsOf } from '../../../../shared/channels/actions'
import { cardFromTeam } from '../../../../shared/server/teamCards'
import { isUnderWay } from '../../../../shared/tasks/taskStates'
import type { Office } from '../../office'
import { endCall } from '../telling'

export const teammatesMethods = {
  /** The signed-in person decides on work that was done on another computer. */
  decideForTeammate(
    this: Office,
    card: BoardCard,
    decision: FieldsOf<'card_review'>['decision'],
    note: string,
  ): void {
    const by = reviewerOf(card, this.settings)
    if (!by || !needsMyReview(card, this.settings, this.people(), this.sync?.userId)) return
    const { id } = card
    endCall(this, card)
    if (decision === 'close') {
      // Without its branch on it, the other computer doesn't take it for approved.
      this.saveCard({ id, branch: undefined })
      return this.closeWith(card, 'Closed')
    }
    const verdict = decision === 'approve' ? 'pass' : 'fail'
    this.saveCard({ id, review: { verdict, notes: note.trim(), by, at: Date.now() } })
  },

  /** A card as a teammate has changed it. Work that was done on this computer has to land before its card is done. */
  receivedCard(this: Office, remote: BoardCard): BoardCard {
    const before = this.board.get(remote.id)
    const card = cardFromTeam(before, remote)
    const task = this.taskById(before?.taskId)
    // They changed it before they heard that it was started here.
    if (before && task && isUnderWay(task) && card.taskId === undefined)
      return { ...inColumn(card, before.column), taskId: task.id }
    const branch = this.state.worktrees.get(card.id)?.branch
    const isApproved = card.column === 'done' && before?.column !== 'done' && card.branch === branch
    if (!branch || !isApproved || this.isRunning(card) || !this.taskById(card.taskId)) return card
    return { ...inColumn(card, 'review'), merging: true }
  },

  /** Does what a teammate's change of a card means for the work that was done here. */
  followTeammate(this: Office, before: BoardCard | undefined, id: string): void {
    const card = this.board.get(id)
    if (!before || !card || !this.taskById(card.taskId)) return
    const { review, merging, column } = card
    if (merging && !before.merging) return void this.land(id)
    if (before.column === 'review' && column !== 'review') this.callOffLanding(id)
    if (before.review?.verdict === 'running' && !review) this.stopReviewers(id)
    const branch = this.state.worktrees.get(id)?.branch
    // They changed the card before they had heard of its branch.
    if (branch && !card.branch && column !== 'done') this.saveCard({ id, branch })
    const isDecided = review && review.at !== before.review?.at && review.verdict !== 'running'
    if (!isDecided || review.by !== reviewerOf(card, this.settings)) return
    this.decideReview(id, review.verdict === 'pass' ? 'approve' : 'send_back', review.notes, review.by)
  },
}
