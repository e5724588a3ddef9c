/** What a reviewer's verdict does to a card. */
import { MINUTE } from '../../../../shared/basics/durations'
import type { BoardCard } from '../../../../shared/board/board'
import { appendSection } from '../../../../shared/board/briefs'
import { addsRequirements, changedText, parseStaleFlag } from '../../../../shared/board/cardEdits'
import { REVIEW_GAVE_UP } from '../../../../shared/board/doneNotes'
import { awaitingPerson } from '../../../../shared/board/people'
import { landsWhen } from '../../../../shared/landing/rules'
import { firstReasons, parseVerdict, type Verdict } from '../../../../shared/landing/verdict'
import { isActiveTask } from '../../../../shared/tasks/tasks'
import type { LiveAgent, TurnResult } from '../../agents/liveAgent'
import type { Office } from '../../office'
import { tellLead } from '../telling'

/** From this round on, a card that fails needs more than its worker. */
const LAST_ROUND = 2

/**
 * finishReview is the way in: it saves the verdict on the card first, then hands the saved card to
 * reviewPassed or reviewFailed, which choose its column and who is told.
 */
export const verdictsMethods = {
  /** Takes the reply of a review's turn, unless that review has been ended or begun anew. */
  finishReview(this: Office, id: string, reviewer: LiveAgent, { ok, text }: TurnResult): void {
    const card = this.board.get(id)
    const { id: by, name } = reviewer.info
    const task = this.taskById(card?.taskId)
    // This comes before the check below, so it happens even when the reply is then ignored.
    if (task && !isActiveTask(task.status)) this.stopCodenavFor(task)
    // A reply counts only while the card still has a running review by this same agent. A card
    // that is gone, a review already decided and one given to another reviewer all end here, with
    // the card unchanged.
    if (card?.review?.verdict !== 'running' || card.review.by !== by || this.isReviewAhead(id, reviewer))
      return
    if (!ok) {
      // A turn that failed says nothing about the work, so the running review is taken off and
      // neither passes nor fails are counted.
      this.saveCard({ id, review: undefined })
      this.refreshOutcome(card)
      tellLead(this, 'error', `${name}'s review of “${card.title}” didn't finish. It's waiting in Review.`)
      // Its parent may have waited to land.
      return this.retryLandings()
    }

    const { pass, notes: written } = this.readVerdict(text)
    // Only a pass can correct the card's Done when. The notes of a fail stay just as they were
    // written.
    const { notes, doneWhen } = pass ? parseStaleFlag(written) : { notes: written, doneWhen: undefined }
    if (doneWhen) this.syncStaleText(card, doneWhen, notes, by)
    const now = Date.now()
    // While a review runs, its `at` is the time it began, so the elapsed time has to be worked out
    // before `at: now` replaces it. With 12 minutes on the card and a review begun 3 minutes ago,
    // the card then has 15. The cost stays as it was, or becomes 0 if there was none.
    const { usd = 0, minutes = 0 } = card.actual ?? {}
    const verdict = pass ? 'pass' : 'fail'
    const reviewed = this.saveCard({
      id,
      review: { verdict, notes, by, at: now },
      actual: { ...card.actual, usd, minutes: minutes + (now - card.review.at) / MINUTE },
    })
    // The verdict is already saved, so a failing changelog must not keep the card from moving on.
    try {
      this.logEntry({
        kind: 'review',
        agentId: by,
        cardId: id,
        taskId: card.taskId,
        cardTitle: card.title,
        sprintId: card.sprintId,
        summary: notes || (pass ? 'Passed.' : 'Failed.'),
        review: { verdict, by, ...(notes && { notes }) },
      })
    } catch (error) {
      console.error(`Couldn't add the review of “${card.title}” to the changelog`, error) // The card has it too.
    }
    this.postPrReview(reviewed, pass, notes, name)
    if (pass) this.reviewPassed(reviewed, name)
    else this.reviewFailed(reviewed, notes, reviewer)
    this.refreshOutcome(card)
    this.pumpSprints()
  },

  /** The Focused view sends no job back without a reason. */
  readVerdict(this: Office, reply: string): Verdict {
    const verdict = parseVerdict(reply)
    // Notes may hold text and still give no reason. In the Focused view such a fail becomes a pass
    // with empty notes; elsewhere it remains a fail.
    const isGroundless = !verdict.pass && !firstReasons(verdict.notes).length
    return isGroundless && this.reviewsFocused() ? { pass: true, notes: '' } : verdict
  },

  reviewPassed(this: Office, { id, reviewPasses = 0 }: BoardCard, name: string): void {
    // A pass ends the row of failures, so a later fail begins again at round 1.
    const card = this.saveCard({ id, reviewPasses: reviewPasses + 1, reviewCycles: 0 })
    const { title } = card
    const task = this.taskById(card.taskId)
    const focused = this.reviewsFocused()
    // A `false` on the card itself overrules its task; the task is asked only when the card says
    // nothing.
    const isSensitive = focused && Boolean(card.sensitive ?? task?.sensitive)
    // Asks whom the card would wait for if it stood in Review, whatever column it is in now.
    const person = awaitingPerson({ ...card, column: 'review' }, this.settings)
    const checkoutCard = this.checkoutCardOf(card)
    this.note(this.leadId, `[Review] ${name} passed "${title}".`)
    const isSettling = this.settlingIn(task?.agentId ?? card.assignee)
    const isForOwner = isSensitive || isSettling || (focused && card.forOwner === true)
    const isEnough = landsWhen(this.reviewModeFor(card), false) === 'agent-pass' && !isForOwner && !person
    // A card that shares another card's checkout doesn't land from here, even if the pass is
    // enough. It goes on below and waits in Review.
    if (isEnough && checkoutCard === id) {
      // There it may still wait for days.
      const next = card.prUrl ? 'Its pull request merges as soon as GitHub lets it.' : 'Merging it.'
      tellLead(this, 'info', `${name} passed “${title}”. ${next}`)
      return void this.land(id)
    }

    // With a checkout there is still something to land, so the card can't go straight to Done.
    // Without one, it does so unless the owner has to see it or the mode asks for a human too.
    const waits = isForOwner || this.settings.reviewMode === 'agent+human' || checkoutCard !== undefined
    if (isSettling && !isSensitive) this.saveCard({ id, firstJobs: true })
    const column = waits ? 'review' : 'done'
    if (card.column !== column) this.moveCard(id, column)
    if (!focused) {
      tellLead(
        this,
        'info',
        `${name} passed “${title}”.${waits && !person ? " It's in Review for you." : ''}`,
      )
    }
    if (!waits && focused) this.soon(() => this.afterJobDone(card))
    if (!waits) return
    if (person) this.messageReviewer(id)
    else this.askOwner(card, `${isSensitive ? 'Ready to send' : 'Passed review'}: ${title}`)
  },

  reviewFailed(this: Office, before: BoardCard, notes: string, reviewer: LiveAgent): void {
    const { id, title, description, reviewFails = 0, reviewCycles = 0 } = before
    const { name } = reviewer.info
    // Rounds count the fails since the last pass, while `reviewFails` keeps the total. A card with
    // 3 fails and then a pass has 4 fails after the next one, but is in round 1.
    const round = reviewCycles + 1
    // The notes have to be in the description before the card is handed on, as whoever takes it
    // next finds the reasons there.
    const card = this.saveCard({
      id,
      reviewFails: reviewFails + 1,
      reviewCycles: round,
      description: appendSection(description, `Review notes (round ${round})`, notes || 'It failed review.'),
    })
    const focused = this.reviewsFocused()
    // When this succeeds, the card already has its next worker and must not move to To do. When it
    // gives false, the ordinary way below takes over.
    if (focused && !this.personReviews(card) && this.sendBackFocused(card, round, notes, reviewer)) return

    // The card may be in To do already, so it is left out of the search for the first one there.
    this.moveCard(id, 'todo', this.board.inColumn('todo').find(other => other.id !== id)?.id)
    const task = this.taskById(card.taskId)
    // Takes the first line with text and drops its bullet: “- Tests fail” followed by “- No docs”
    // gives “Tests fail”. Blank notes give “see the card”.
    const latest =
      /\S.*/
        .exec(notes)?.[0]
        .replace(/^[-*]\s*/, '')
        .trim() || 'see the card'
    // The question is parked on the task, so a card without one is only reported as sent back.
    if (round >= LAST_ROUND && task) {
      const text = `“${title}” failed review twice. It needs you: retry it, send it back to To do, or close it.`
      if (!focused) tellLead(this, 'error', text)
      const question = focused ? REVIEW_GAVE_UP : `Failed review ${round} times. Latest notes: ${latest}`
      this.parkInput(task.id, { reason: 'review', question })
    } else if (!focused) tellLead(this, 'info', `${name} sent “${title}” back to To do: ${latest}`)
    const waiting = round >= LAST_ROUND ? " It's waiting on the user." : ''
    this.note(this.leadId, `[Review] ${name} failed "${title}" (round ${round}).${waiting}`)
  },

  /** In the Focused view a job goes back to its hire once, and then to the manager. Gives whether it did. */
  sendBackFocused(this: Office, card: BoardCard, round: number, notes: string, reviewer: LiveAgent): boolean {
    const { id, title } = card
    const { leadId } = this
    const why = firstReasons(notes).join('; ') || "it didn't meet the brief"
    if (round === 1) {
      if (!this.startCard(card, { reason: 'send-back' })) return false
      this.note(leadId, `[Review] ${reviewer.info.name} sent "${title}" back to its hire once: ${why}.`)
      return true
    }
    // The manager takes over in round 2 only, and not work that was the manager's own.
    if (round !== LAST_ROUND || !this.agents.has(leadId) || card.assignee === leadId) return false
    // Has to be read before the card changes hands. `forOwner` then carries it on, so that
    // reviewPassed still asks the owner once the manager's work passes.
    const isPromised = this.settlingIn(this.taskById(card.taskId)?.agentId ?? card.assignee)
    this.saveCard({ id, size: 'hard', difficulty: 'hard', ...(isPromised && { forOwner: true }) })
    this.delegateCard(id, leadId, { force: true, reason: 'send-back' })
    // Reads the card anew to see whether the manager really has the task now. If not, reviewFailed
    // puts it in To do and asks the user.
    if (this.taskById(this.board.get(id)?.taskId)?.agentId !== leadId) return false
    this.note(
      leadId,
      `[Review] "${title}" failed review twice, so you've taken it over as a hard job. The reviewer's reasons are in its brief: ${why}.`,
    )
    return true
  },

  /** A passing reviewer has corrected the card's Done when: that puts the record right, or is new work. */
  syncStaleText(this: Office, card: BoardCard, doneWhen: string, notes: string, by: string): void {
    const change = { before: { doneWhen: card.doneWhen ?? '' }, after: { doneWhen }, by }
    if (!changedText(change.before, change.after).length) return
    // The task's result and the reviewer's notes together are what the new text is held against.
    const verified = `${this.taskById(card.taskId)?.result ?? ''}\n${notes}`
    // New requirements are only offered as a revision; otherwise the record is changed at once.
    if (addsRequirements(change.before, change.after, verified)) {
      const why = "The reviewer's corrected Done when adds to the card, so it's new work."
      return this.offerRevision(card, { ...change, why })
    }
    const why = 'The reviewer found the old text stale; the work as reviewed meets the new one.'
    this.syncRecord(card, { ...change, why }, 'Done when updated to match what QA verified')
  },
}
