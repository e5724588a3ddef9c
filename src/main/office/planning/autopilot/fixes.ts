/** What the buttons of a run's blockers do. */
import { assertNever } from '../../../../shared/basics/assertNever'
import type { BoardCard } from '../../../../shared/board/board'
import type { FieldsOf } from '../../../../shared/channels/actions'
import type { PlanEntry } from '../../../../shared/planning/autopilot'
import { rootSkip, runLive } from '../../../../shared/planning/run/runRules'
import { isFinished } from '../../../../shared/tasks/taskStates'
import type { Office } from '../../office'
import { STARTED_AGAIN } from '../../tasks/cardRuns'

type Fix = FieldsOf<'autopilot_fix'>

export const fixesMethods = {
  /** A fix for a blocker that is gone does nothing. */
  fixBlocker(this: Office, chosen: Fix): void {
    const { blockerId, fix, usd = 0 } = chosen
    const { autopilot: run } = this.state
    if (!runLive(run)) return
    if (blockerId === 'account') {
      if (fix !== 'sign-in' && fix !== 'carry-on') return
      // They failed for the account, and needn't wait before they are tried again.
      this.changeEntries(({ failedAt }) => (failedAt ? { failedAt: undefined } : undefined))
      this.clearAccount(true)
      // Its cards wait for the limit themselves.
      if (run.account?.resumeAt && !this.state.autopilot.account) this.tryLimitsNow()
    } else if (blockerId === 'budget') {
      if (fix !== 'raise-budget' || usd <= (run.budgetUsd ?? Infinity)) return
      this.saveRun({ budgetUsd: usd, capEdited: true })
      // At a checkpoint it is Continue that goes on.
      if (run.status === 'checkpoint') this.followCap()
      else this.pauseAutopilot(false)
    } else {
      const card = this.board.get(/^card:(.+)/.exec(blockerId)?.[1])
      const entry = card && this.autopilotEntry(card.id)
      if (!entry || card.column === 'done') return
      this.fixCard(card, entry, chosen)
      this.pumpSoon()
    }
  },

  fixCard(this: Office, card: BoardCard, entry: PlanEntry, { fix, answer = '' }: Fix): void {
    const { id, needsInput, waiting } = card
    switch (fix) {
      case 'approve':
        // The person may have put it in Review by hand.
        if (card.column === 'review' && !isFinished(card, this.state.tasks))
          return this.userMoveCard(id, 'done')
        return this.decideReview(id, 'approve', undefined)
      case 'answer':
        return this.answerCard(id, answer)
      case 'carry-on':
        if (needsInput || !(waiting?.blocked ?? entry.stalled)) return this.answerCard(id, 'Carry on')
        return card.column === 'doing' && waiting ? this.stopWaiting(id) : this.retryBlocker(id)
      case 'raise-budget':
        return this.answerCard(id, 'Carry on')
      case 'skip':
        return entry.skippedByChoice ? undefined : this.skipCard(card, 'you skipped it', true)
      case 'save-edits':
        return void this.saveEditsAndMerge(id)
      case 'try-again':
        return this.tryAgain(card, entry)
      case 'sign-in':
      case 'see-replan':
      case 'open-chat':
        return undefined
      default:
        return assertNever(fix)
    }
  },

  /** The automatic retries stay used. */
  tryAgain(this: Office, card: BoardCard, entry: PlanEntry): void {
    const { id, needsInput, landError, landTries } = card
    const isSetAside = rootSkip(entry)
    const task = this.taskById(card.taskId)
    // A run that the person stopped keeps its card from starting until it is closed.
    if (task?.status === 'failed' && this.isStopped(card)) this.supersede(card, task, STARTED_AGAIN)
    else if (this.isStopped(card)) this.saveCard({ id, stoppedRun: undefined })
    if (isSetAside || (entry.failed && !entry.skipped)) this.bringBack(id)
    this.changeEntry(id, {
      failed: undefined,
      failedAt: undefined,
      ...(isSetAside && { skipped: undefined }),
    })
    if (landTries) this.saveCard({ id, landTries: undefined })
    if (landError && !needsInput && this.state.worktrees.has(id)) this.landAnew(id)
    else if (this.awaitsAnswer(card)) this.answerCard(id, 'Carry on')
    else if (this.isWorkElsewhere(card)) this.retryBlocker(id)
  },
}
