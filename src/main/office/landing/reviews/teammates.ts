/**
 * Reviews between the computers of a team. Finished work lies on the computer that did it, and a person elsewhere
 * decides on it: the card carries the decision there.
 */
import { clip } from '../../../../shared/basics/cutText'
import { paragraphs } from '../../../../shared/basics/words'
import { type BoardCard, inColumn, isFinishedColumn, isUnstartedColumn } from '../../../../shared/board/board'
import { wasCancelled } from '../../../../shared/board/doneNotes'
import { asksOwner, isPerson, needsMyReview, reviewerOf } from '../../../../shared/board/people'
import { justAfter } from '../../../../shared/basics/timestamp'
import type { FieldsOf } from '../../../../shared/channels/actions'
import { cardFromTeam, withRunOf } from '../../../../shared/server/teamCards'
import { isUnderWay } from '../../../../shared/tasks/taskStates'
import type { Office } from '../../office'
import { endCall } from '../telling'

/** Every change of a card in Review sends its report once more. */
const LONGEST_REPORT = 10_000
const MOST_FILES = 200

/** Goes with a change that somebody asked for as another one approved the same work. */
const APPROVED_MEANWHILE = '(It was approved meanwhile, so this changes work that is done.)'

export const teammatesMethods = {
  /** The signed-in person decides on work that was done on another computer. */
  decideForTeammate(
    this: Office,
    card: BoardCard,
    decision: FieldsOf<'card_review'>['decision'],
    note: string,
  ): void {
    const { id, title, column } = card
    // Somebody else may have approved it just now. A change can be made all the same.
    const isLate = column === 'done' && decision === 'send_back' && this.isTeammates(card)
    const asked = isLate ? ({ ...card, column: 'review' } as const) : card
    const by = asksOwner(asked) ? 'me' : reviewerOf(card, this.settings)
    if (!by || !this.isShared() || !needsMyReview(asked, this.myReviews())) return
    if (isLate) this.tell(`“${title}” was approved meanwhile. Your change is asked for all the same.`)
    endCall(this, card)
    if (decision === 'close') {
      // Without its branch on it, the other computer doesn't take it for approved.
      this.saveCard({ id, branch: undefined })
      return this.closeWith(card, 'Closed')
    }
    const said = { notes: note.trim(), by, at: Date.now() }
    const review =
      decision === 'approve'
        ? ({ ...said, verdict: 'pass' } as const)
        : ({ ...said, verdict: 'fail', sentBack: card.taskId } as const)
    this.saveCard({ id, review })
  },

  /** A card in Review with what somebody needs who looks at it on another computer. */
  withReport(this: Office, card: BoardCard): BoardCard {
    const task = this.taskById(card.taskId)
    if (card.column !== 'review' || task?.status !== 'done' || !this.isShared()) return card
    const { result = '', changedFiles = [] } = task
    const text = clip(result, LONGEST_REPORT)
    return { ...card, report: { ...card.report, text, files: changedFiles.slice(0, MOST_FILES), at: 'me' } }
  },

  /** A card as a teammate has changed it. Work that was done on this computer has to land before its card is done. */
  receivedCard(this: Office, remote: BoardCard): BoardCard {
    const before = this.board.get(remote.id)
    const card = this.withWorkerHere(before, cardFromTeam(before, remote))
    if (before && this.isOutdated(before, card)) {
      // Of two computers that only wait to begin it, the server chooses then.
      const hasBegun = !isUnstartedColumn(before.column)
      if (hasBegun) this.soon(() => this.push({ cards: this.board.withIds([card.id]) }))
      // It is another version than theirs, and two with one time would pass for the same.
      const again = withRunOf(before, card)
      return { ...again, updatedAt: justAfter(card.updatedAt, again) }
    }
    const isApproved = before && this.isDoneElsewhere(before, card) && this.landsWhenDone(before)
    return isApproved ? { ...inColumn(card, 'review'), merging: true } : card
  },

  /**
   * Whoever works on a card here, or did, stands on it. A teammate can only give it to another agent of this team, before
   * its first turn or for the next run.
   */
  withWorkerHere(this: Office, before: BoardCard | undefined, card: BoardCard): BoardCard {
    const { assignee = '', column, taskId } = card
    const task = this.taskById(taskId)
    if (!before || !task || before.taskId !== taskId || before.assignee === card.assignee) return card
    const isHere = this.agents.has(assignee)
    const isKept =
      column === 'doing'
        ? isUnderWay(task) && !(isHere && task.turnsUsed === undefined)
        : isFinishedColumn(column) && task.status === 'done' && !isHere && !isPerson(assignee)
    if (!isKept) return card
    this.soon(() => this.push({ cards: this.board.withIds([card.id]) }))
    const own = { ...card, assignee: before.assignee }
    return { ...own, updatedAt: justAfter(card.updatedAt, own) }
  },

  /** Whether somebody elsewhere has put a card in Done whose work lies on a branch here. */
  isDoneElsewhere(this: Office, before: BoardCard, card: BoardCard): boolean {
    const branch = this.state.worktrees.get(card.id)?.branch
    const isNews = card.column === 'done' && before.column !== 'done'
    if (!isNews || !branch || card.branch !== branch || wasCancelled(card)) return false
    const task = this.taskById(card.taskId)
    // A turn under way may finish; what only waits for its next one is over.
    return task ? task.status !== 'running' : card.taskId === undefined
  },

  /** Lands or closes the cards that are done on the board that git brought. An older state of it decides nothing. */
  landBrought(this: Office, brought: readonly BoardCard[], before: readonly BoardCard[]): void {
    const known = new Map(before.map(card => [card.id, card]))
    for (const card of brought) {
      const old = known.get(card.id)
      if (!old || card.updatedAt <= old.updatedAt || !this.isDoneElsewhere(old, card)) continue
      if (!this.landsWhenDone(old)) {
        this.closeUnmerged(card)
        continue
      }
      this.vouchFor(card.id)
      void this.land(card.id)
    }
  },

  /** Does what a teammate's change of a card means for the work that was done here. */
  followTeammate(this: Office, before: BoardCard, received: BoardCard): void {
    const card = this.withoutOldQuestion(before, received)
    this.replanMove(before, card)
    if (card.assignee !== before.assignee) {
      this.replanAssignee(this.withGivenBack(card))
      this.soon(() => this.followAssignee(card.taskId, true))
      this.soon(() => this.leaveBundle(card.id, before.bundledWith))
    }
    if (card.column !== before.column && card.column !== 'doing') this.endAssigning(card)
    else if (card.assignee !== before.assignee || card.taskId !== before.taskId) this.followPick(card.id)
    const mine = this.taskById(before.taskId)
    if (mine && mine.id !== card.taskId) return this.followRun(card, mine)
    const task = this.taskById(card.taskId)
    const { id, merging, column } = card
    const isOpen = isUnderWay(task)
    if (task && card.stoppedRun === task.id && isOpen) return this.putOff(before, card, task, true)
    const isPutInDone = before.column !== 'done' && (column === 'done' || (merging && !before.merging))
    if (isPutInDone && isOpen && task?.status !== 'running') {
      this.closeForDone(card)
      if (!merging) this.moveCard(id, 'done')
    }
    if (merging && !before.merging) {
      this.vouchFor(id)
      return void this.land(id)
    }
    if (this.isDoneElsewhere(before, card)) this.closeUnmerged(card)
    if (!task) return
    if (before.column === 'review' && column !== 'review') this.callOffLanding(id)
    const branch = this.state.worktrees.get(id)?.branch
    // They changed the card before they had heard of its branch.
    if (branch && !card.branch && column !== 'done') this.saveCard({ id, branch })
    this.followReview(before, card)
  },

  /** What a card asked here is over once it has gone on elsewhere: questions don't travel, so nothing else ends them. */
  withoutOldQuestion(this: Office, before: BoardCard, card: BoardCard): BoardCard {
    const hasGoneOn = card.column !== before.column || card.taskId !== before.taskId
    if (!card.needsInput || !hasGoneOn || this.taskById(card.taskId)) return card
    const settled = { ...card, needsInput: undefined }
    this.board.put(settled)
    this.saveBoard(new Set([card.id]))
    endCall(this, card)
    return settled
  },

  /** A teammate has ended the review that runs here, or whoever reviews the work has decided on another computer. */
  followReview(this: Office, before: BoardCard, card: BoardCard): void {
    const { id, review } = card
    if (before.review?.verdict === 'running' && !review) this.stopReviewers(id)
    const isDecided = review && review.at !== before.review?.at && review.verdict !== 'running'
    if (!isDecided || review.by !== (asksOwner(before) ? 'me' : reviewerOf(card, this.settings))) return
    if (review.verdict === 'pass') return this.decideReview(id, 'approve', review.notes, review.by)
    const notes = paragraphs(review.notes, before.column === 'done' && APPROVED_MEANWHILE)
    this.decideReview(id, 'send_back', notes, review.by)
  },
}
