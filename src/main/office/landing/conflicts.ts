/** A branch that doesn't go on top of its base: back to its agent once, and then to the person. */
import { type BoardCard, PARK_OPTIONS } from '../../../shared/board/board'
import { isPerson } from '../../../shared/board/people'
import { afterConflict } from '../../../shared/landing/rules'
import { conflictLines, withConflict } from '../../../shared/landing/texts'
import { CheckoutUnready, LandConflict } from '../../git/checkouts/errors'
import { lockCheckout } from '../../git/checkouts/lock'
import { isAway } from '../../git/github/gh'
import type { Office } from '../office'
import { LandedByOther } from './elsewhere'
import { landingOps } from './landingOps'
import { askedBy } from './personNeeded'
import { callPerson, endCall, tellLead, tellNeed } from './telling'

export const conflictsMethods = {
  /** What follows a landing that didn't merge, unless the card has moved on meanwhile. */
  async landingFailed(this: Office, cardId: string, error: unknown, quiet: boolean): Promise<void> {
    const isConflict = error instanceof LandConflict
    const status = isConflict ? undefined : await landingOps.folderStatus(this.folder)
    const before = this.board.get(cardId)
    const isOffered = !isConflict && before && (await this.landingRouteNow(before)) === 'pr'
    const card = this.board.get(cardId)
    if (!card || !this.isToLand(cardId)) return
    const why = isOffered ? askedBy(error) : error
    // It goes on by itself.
    if (isOffered && (isAway(error) || this.isAskedElsewhere(cardId, why))) {
      this.keepStanding(cardId, { waitsFor: 'answer' })
      return this.endFailure(cardId)
    }
    this.endLanding(cardId)
    if (error instanceof LandedByOther) {
      const note = `“${card.title}” wasn't merged: a teammate has done it already. It needs you.`
      return quiet ? undefined : this.parkConflict(card, error.message, note)
    }
    if (!isConflict) return this.landFailed(cardId, why, status)

    if (card.landError) this.saveCard({ id: cardId, landError: undefined })
    // With no agent on it, nobody would resolve that after “Carry on”.
    const isPersons = isPerson(card.assignee)
    if (card.merging && !isPersons) {
      const base = this.baseOf(card)
      this.parkConflict(
        card,
        error instanceof CheckoutUnready
          ? `It didn't merge into ${base}:\n${error.message}\nCarry on tries again, and sends it to its agent if it still can't merge.`
          : `Its branch conflicts with ${base}, so it didn't merge:\n${conflictLines(error.message)}\nCarry on tries again, and sends it to its agent to resolve if it still conflicts.`,
        error instanceof CheckoutUnready
          ? `Couldn't merge “${card.title}”: ${error.message} It needs you.`
          : `Couldn't merge “${card.title}”: it conflicts with ${base}. It needs you.`,
      )
    } else if (!quiet || card.merging) this.landConflict(cardId, error)
  },

  /** Has a card's agent resolve what git said, on the same branch. */
  landConflict(this: Office, id: string, conflict: LandConflict): void {
    const card = this.board.get(id)
    if (!card) return
    const { title, description, assignee } = card
    const { onto: base = this.baseOf(card), since } = conflict
    const tries = (card.landTries ?? 0) + 1
    const said = conflict.message
    const isUnready = conflict instanceof CheckoutUnready
    this.saveCard({ id, landTries: tries })
    // This says more than a rebase before its next turn would.
    this.rebaseDue.delete(id)
    if (afterConflict(tries) === 'park' && this.taskById(card.taskId)) {
      return this.parkConflict(
        card,
        isUnready
          ? `It still can't merge into ${base} after ${tries} tries:\n${said}\nPut that right in its checkout, or send it back to To do.`
          : `Its branch still conflicts with ${base} after ${tries} tries. Resolve it on the branch, or send it back to To do.`,
        `“${title}” still doesn't merge into ${base} after ${tries} tries. It needs you.`,
      )
    }
    if (isPerson(assignee)) {
      return this.parkConflict(
        card,
        `Its branch doesn't merge into ${base}, and no agent has this card any more:\n${conflictLines(said)}\nResolve it on the branch, or discard what its agent has done.`,
        `“${title}” doesn't merge into ${base}, and no agent has it any more. It needs you.`,
      )
    }
    this.saveCard({ id, description: withConflict(description, base, said, tries, since) })
    this.moveCard(id, 'todo')
    tellLead(
      this,
      'info',
      isUnready
        ? `“${title}” can't merge into ${base} yet, and is back with its agent: ${said}`
        : `“${title}” conflicts with ${base}; it's back with its agent to rebase and resolve.`,
    )
    if (assignee) this.delegateCard(id, assignee, { force: true })
  },

  /** Finished work stays finished while it waits: only its merge is left. */
  parkConflict(this: Office, card: BoardCard, question: string, note: string): void {
    const { id, title, column } = card
    const task = this.taskById(card.taskId)
    tellNeed(this, card, note)
    if (task && task.status !== 'done') return this.parkInput(task.id, { reason: 'conflict', question })
    if (column !== 'review') this.moveCard(id, 'review')
    this.saveCard({
      id,
      needsInput: { reason: 'conflict', question, options: PARK_OPTIONS, since: Date.now() },
    })
    callPerson(this, card, `Needs input: ${title}`, task?.agentId)
  },

  /** Whether all that a card waits for is its merge. */
  isConflictParked(this: Office, { needsInput, taskId }: BoardCard): boolean {
    return needsInput?.reason === 'conflict' && (this.taskById(taskId)?.status ?? 'done') === 'done'
  },

  /** Takes a card on from where its conflict stopped it: to its review, or to its landing. */
  async carryOnLanding(this: Office, cardId: string): Promise<void> {
    const found = this.board.get(cardId)
    if (found && !this.checkoutCardOf(found) && !(await this.findWorkOrAsk(found))) return
    const card = this.board.get(cardId)
    const task = this.taskById(card?.taskId)
    if (card && task && this.state.worktrees.get(cardId)?.unreviewed)
      await this.handToReview(card, task, this.focusedReview(card, task, true))
    else await this.land(cardId)
  },

  /** Has finished work that is parked on a conflict try again, since what it clashed with may have moved. */
  async relandParked(this: Office, landed: BoardCard): Promise<void> {
    const isParked = (card: BoardCard | undefined): card is BoardCard =>
      card?.column === 'review' && card.taskId !== undefined && this.isConflictParked(card)
    const parked = this.board.inColumn('review').filter(card => card.id !== landed.id && isParked(card))
    for (const { id } of parked) {
      const card = this.board.get(id)
      const record = this.state.worktrees.get(id)
      if (!record || !isParked(card) || this.disposed || this.isInUse(id)) continue
      // Nothing that lands changes that a teammate has done it.
      if (record.theirs && !record.theirs.isOver) continue
      if (!record.unreviewed) {
        await this.land(id, true)
        continue
      }
      // If it still conflicts, the person has been told.
      const isClear = await lockCheckout(record, () => this.catchUpBranch(card)).then(
        () => true,
        () => false,
      )
      if (!isClear || !isParked(this.board.get(id))) continue
      this.saveCard({ id, needsInput: undefined })
      endCall(this, card)
      await this.carryOnLanding(id)
    }
  },

  baseOf(this: Office, card: BoardCard): string {
    return this.state.worktrees.get(this.checkoutCardOf(card) ?? '')?.base ?? 'the work branch'
  },
}
