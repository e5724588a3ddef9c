/**
 * What keeps a run going. It has no clock: whatever changes something asks for a pump, which starts all that may start
 * and then finds the run running, waiting for the person, or over.
 */
import type { BoardCard } from '../../../../shared/board/board'
import { isPerson } from '../../../../shared/board/people'
import type { PlanEntry } from '../../../../shared/planning/autopilot'
import { inRun } from '../../../../shared/planning/autopilotFixes'
import { GOES_ON_ELSEWHERE, SPRINT_PAUSED } from '../../../../shared/planning/run/blockers'
import { dueCheckpoint } from '../../../../shared/planning/run/checkpoints'
import {
  phaseGroups,
  rootSkip,
  runLive,
  runsByItself,
  waitsOnYou,
} from '../../../../shared/planning/run/runRules'
import { isActiveTask } from '../../../../shared/tasks/tasks'
import { IT_WAS_STOPPED, YOU_STOPPED_IT } from '../../../../shared/tasks/taskStates'
import type { Office } from '../../office'
import { HAS_AGENT } from './runRecord'

/** Why a card that is ready doesn't start, and the card whose files are in its way. */
export type Hold = { readonly line: string; readonly by?: string }

/** What came of a pump's look at the cards in To do. */
type Round = {
  /** Some card starts later without anybody's help. */
  later: boolean
  readonly held: Map<string, Hold>
}

export const pumpMethods = {
  pumpAutopilot(this: Office): void {
    if (this.pumping || this.disposed) return
    this.pumping = true
    try {
      const { autopilot: run } = this.state
      if (run.status === 'running' || run.status === 'waiting') this.pumpRun()
      else if (runLive(run) && !run.updating) {
        // Meanwhile the person may start a card themselves, which the run would go on asking about.
        this.changeEntries(entry => followCard(this, entry))
        // Any other shows its work, or was paused, until the person's next word.
        const isOver = run.pausedAtCap && !this.openRunCards().some(({ entry }) => inRun(entry))
        if (isOver) this.finishAutopilot('cap')
      }
    } finally {
      this.pumping = false
      this.refreshBlockers()
    }
  },

  pumpRun(this: Office): void {
    this.changeEntries(entry => followCard(this, entry))
    this.recoverSkipped()
    this.returnOrphans()
    this.splitStuckBundles()
    const capped = this.capReached()
    if (!capped) this.answerCapParks()
    const isRechecking = this.keepHolds()
    const due = !capped && dueCheckpoint(this.state.autopilot, this.board, entries => this.isPending(entries))
    if (due) {
      this.markStalled(new Map())
      return this.stopAtCheckpoint(due)
    }

    const parallel = this.parallelNow()
    const { n, reason } = this.state.autopilot.parallel ?? {}
    if (parallel.n !== n || parallel.reason !== reason) this.saveRun({ parallel })
    const round: Round = { later: isRechecking, held: new Map() }
    if (this.leftUnderCap() > 0) this.startRunCards(parallel.n, round)
    // The turns under way have used up the cap: what they cost in the end decides.
    else if (!capped) round.later = true
    for (const { card } of this.openRunCards()) {
      const hold = round.held.get(card.id)
      this.setOverlapWait(card, hold?.by && hold.line)
    }
    this.endPump(round, capped)
  },

  /** Cards that stand in Doing with nothing to move them start anew. */
  returnOrphans(this: Office): void {
    for (const { entry, card } of this.openRunCards()) {
      if (entry.skipped || entry.failed || !this.orphaned(card) || this.isWorkElsewhere(card)) continue
      if (card.bundledWith) this.saveCard({ id: card.id, bundledWith: undefined })
      this.moveCard(card.id, 'todo')
    }
  },

  /** Starts what may start, phase by phase up to the first that isn't over, and then fills idle agents. */
  startRunCards(this: Office, limit: number, round: Round): void {
    const running = this.openRunCards().filter(
      ({ card }) =>
        !card.bundledWith && this.inMotion(card) && !this.isQueued(card) && !this.isElsewhere(card),
    )
    let slots = limit - running.length
    const groups = phaseGroups(this.state.autopilot)
    const open = groups.findIndex(({ entries }) => {
      for (const { cardId } of entries) {
        const card = this.board.get(cardId)
        if (!card || !this.findsRoom(card, slots, round)) continue
        slots -= 1
        this.startScheduled(card, true)
        // One that is blocked instead of started has asked for the next pump.
        round.later = true
      }
      return this.isPending(entries)
    })
    if (slots > 0 && this.pullIntoRun(groups, open < 0 ? groups.length : open, slots)) round.later = true
  },

  /** Whether a card starts in this round. The round notes why it doesn't. */
  findsRoom(this: Office, card: BoardCard, slots: number, round: Round): boolean {
    const when = this.mayStartInRun(card)
    if (when !== 'now') {
      round.later ||= when === 'later'
      const entry = this.autopilotEntry(card.id)
      const isDue = card.column === 'todo' && !card.needsInput && entry !== undefined && runsByItself(entry)
      if (isDue && this.isWorkElsewhere(card)) round.held.set(card.id, { line: GOES_ON_ELSEWHERE })
      return false
    }
    if (this.inPausedSprint(card)) {
      round.held.set(card.id, { line: SPRINT_PAUSED })
      return false
    }
    const stop = this.budgetStop()
    if (stop) this.tellBudgetStop(stop)
    if (stop || slots <= 0 || this.busyAgents().has(card.assignee ?? '')) {
      round.later = true
      return false
    }
    const overlap = this.overlapWith(card, this.editing())
    const holder = this.board.get(overlap?.other.id)
    if (!overlap || !holder) return true
    round.held.set(card.id, { line: overlap.line, by: holder.id })
    round.later ||= this.willMove(holder)
    return false
  },

  /** A run has work that moves or will, or it says what it waits for, or it is over. */
  endPump(this: Office, { later, held }: Round, capped: boolean): void {
    const open = this.openRunCards()
    const goesOn = later || this.asksForBranches() || open.some(({ card }) => this.willMove(card))
    const stands = !goesOn && !capped
    const asks = stands && open.some(({ entry, card }) => waitsOnYou(entry, card) || this.awaitsReplan(entry))
    const stalled = stands ? this.findStalled(held, asks) : new Map<string, string>()
    this.markStalled(stalled)
    const { status, summary, updating } = this.state.autopilot
    if (asks || stalled.size) this.waitOnYou()
    else if (!goesOn && !updating) this.finishAutopilot(capped ? 'cap' : undefined)
    else if (status === 'waiting' || summary) {
      this.saveRun({ status: 'running', summary: undefined })
      if (status === 'waiting') this.tellTechnical('Autopilot is going again.')
    }
  },
}

/** What the person did with a card on the board or in its chat means for its place in the run. */
const followCard = (office: Office, entry: PlanEntry): Partial<PlanEntry> | undefined => {
  const { cardId, skipped, failed } = entry
  const card = office.board.get(cardId)
  const status = office.taskById(card?.taskId)?.status
  if (!card || card.column === 'done') return undefined
  if (!status) {
    // Its task is on a teammate's computer.
    if (failed) return office.isElsewhere(card) ? { failed: undefined } : undefined
    return !skipped && office.isStopped(card) ? { failed: IT_WAS_STOPPED } : undefined
  }
  if (skipped) return rootSkip(entry) && isActiveTask(status) ? { skipped: undefined } : undefined
  if (status === 'declined' && card.column === 'todo') {
    return { skipped: 'You declined it.', skippedByChoice: true, failed: undefined }
  }
  if (isActiveTask(status)) {
    // The person has had its agent begin, so it is a card of the run like any other.
    if (entry.tag === 'needs-you' && !isPerson(card.assignee))
      return { ...HAS_AGENT, failed: undefined, stalled: undefined }
    const goesOn = failed ?? (entry.stalled && office.inMotion(card))
    return goesOn ? { failed: undefined, stalled: undefined } : undefined
  }
  return !failed && office.isStopped(card) ? { failed: YOU_STOPPED_IT } : undefined
}
