/** A run's idle agents take cards of later phases, unless it pauses before those. */
import type { BoardCard } from '../../../../shared/board/board'
import { pickPullForward } from '../../../../shared/planning/pullForward'
import { type PhaseGroup, runsByItself } from '../../../../shared/planning/run/runRules'
import type { Office } from '../../office'

export const runPullMethods = {
  /** `open` is the index of the first phase that isn't over. Gives how many cards started. */
  pullIntoRun(this: Office, groups: readonly PhaseGroup[], open: number, slots: number): number {
    const { fillIdle, hotFiles } = this.settings
    if (fillIdle?.autopilot === false || this.budgetStop()) return 0
    const cardsOf = ({ entries }: PhaseGroup): readonly BoardCard[] =>
      this.board.withIds(
        entries.filter(entry => runsByItself(entry) && !entry.heldBy).map(({ cardId }) => cardId),
      )
    const busy = this.busyAgents()
    for (const card of cardsOf(groups[open] ?? { entries: [] })) {
      if (this.mayStart(card) && !this.runWaits(card).length) busy.add(card.assignee ?? '')
    }
    const idle = this.workers().filter(id => !busy.has(id))
    if (!idle.length) return 0

    const { checkpointMode = 'phase' } = this.state.autopilot
    // The person wants to see a phase before the next one begins.
    const later = checkpointMode === 'phase' ? [] : groups.slice(open + 1)
    const picks = pickPullForward({
      idle,
      sources: later.map(group => ({ fromSprint: group.sprintId, cards: cardsOf(group) })),
      running: this.editing(),
      slots,
      budgetLeftUsd: this.moneyLeft(),
      schedulable: card => this.schedulable(card),
      waitsOn: card => this.inPausedSprint(card) || this.mayStartInRun(card) !== 'now',
      proposed: () => false,
      hot: hotFiles,
    })
    for (const { card, fromSprint } of picks) this.startPulled(card, fromSprint, true)
    return picks.length
  },

  /** What is left under the run's cap and of today's budget. */
  moneyLeft(this: Office): number {
    return Math.min(this.leftToday(), this.leftUnderCap())
  },
}
