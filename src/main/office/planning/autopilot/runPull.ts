/** A run's idle agents take cards of later phases, unless it pauses before those, and then others of To do, which join the plan. */
import type { BoardCard } from '../../../../shared/board/board'
import { spentOn } from '../../../../shared/board/cardLookup'
import { isThin } from '../../../../shared/board/fleshOut'
import { pickPullForward } from '../../../../shared/planning/pullForward'
import { type PhaseGroup, runCost, runsByItself } from '../../../../shared/planning/run/runRules'
import { unlimitedUsage } from '../../../accounts/devFlags'
import type { Office } from '../../office'

export const runPullMethods = {
  /** `open` is the index of the first phase that isn't over. Gives how many cards started. */
  pullIntoRun(this: Office, groups: readonly PhaseGroup[], open: number, slots: number): number {
    const { fillIdle, autoApproveTasks, hotFiles } = this.settings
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

    const { newCards = [], updating, checkpointMode = 'phase' } = this.state.autopilot
    // The person wants to see a phase before the next one begins.
    const later = checkpointMode === 'phase' ? [] : groups.slice(open + 1)
    // While the lead places the new cards, they are its to place.
    const others = this.board.withIds(updating ? [] : newCards.filter(id => !this.awaitsStart(id)))
    const picks = pickPullForward({
      idle,
      sources: [
        ...later.map(group => ({ fromSprint: group.sprintId, cards: cardsOf(group) })),
        { cards: others },
      ],
      running: this.editing(),
      slots,
      budgetLeftUsd: this.moneyLeft(),
      schedulable: card => this.schedulable(card),
      waitsOn: card =>
        (!this.isInRun(card.id) && isThin(card)) ||
        this.inPausedSprint(card) ||
        this.mayStartInRun(card) !== 'now',
      proposed: card => !autoApproveTasks && !this.isInRun(card.id) && this.isProposedDraft(card),
      hot: hotFiles,
    })
    for (const { card, fromSprint } of picks) {
      if (!this.isInRun(card.id)) this.joinRun(card, (groups[open] ?? groups.at(-1))?.sprintId ?? '')
      this.startPulled(card, fromSprint, true)
    }
    return picks.length
  },

  /** What is left under the run's cap and of today's budget. */
  moneyLeft(this: Office): number {
    if (unlimitedUsage()) return Infinity
    const { autopilot: run } = this.state
    return Math.min(this.leftToday(), (run.budgetUsd ?? Infinity) - runCost(run, this.board))
  },

  joinRun(this: Office, card: BoardCard, sprintId: string): void {
    const { id: cardId, assignee: agentId } = card
    const { plan, sprints, plannedCardIds = [] } = this.state.autopilot
    this.saveRun({
      plan: [...plan, { cardId, sprintId, tag: 'auto', agentId, startUsd: spentOn(card) }],
      sprints: sprints?.map(phase =>
        phase.id === sprintId ? { ...phase, cardIds: [...phase.cardIds, cardId] } : phase,
      ),
      plannedCardIds: [...plannedCardIds, cardId],
    })
  },
}
