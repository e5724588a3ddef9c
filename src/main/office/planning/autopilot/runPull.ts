/**
 * A run's idle agents take cards of later phases, unless it pauses before those, and then those of To do that the person saw
 * there at its start, which join the plan.
 */
import { sum } from '../../../../shared/basics/lists'
import { roundToCents } from '../../../../shared/basics/roundToCents'
import { type BoardCard, spentOn } from '../../../../shared/board/board'
import { isThin } from '../../../../shared/board/fleshOut'
import type { PlanEntry } from '../../../../shared/planning/autopilot'
import { planEstimate } from '../../../../shared/planning/estimates'
import { pickPullForward } from '../../../../shared/planning/pullForward'
import { type PhaseGroup, runsByItself, sprintEstimate } from '../../../../shared/planning/run/runRules'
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

    const { spare, updating, checkpointMode = 'phase' } = this.state.autopilot
    // The person wants to see a phase before the next one begins.
    const later = checkpointMode === 'phase' ? [] : groups.slice(open + 1)
    // While the lead places the new cards, they are its to place.
    const isFree = ({ id }: BoardCard): boolean => !this.isInRun(id) && !this.awaitsStart(id)
    const others = updating ? [] : this.spareCards(spare).filter(isFree)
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
    return Math.min(this.leftToday(), this.leftUnderCap())
  },

  joinRun(this: Office, card: BoardCard, sprintId: string): void {
    const { id: cardId, assignee: agentId, estimate } = card
    const { autopilot: run } = this.state
    const estimateUsd = estimate?.usd ?? usualEstimate(run.plan)
    const entry: PlanEntry = { cardId, sprintId, tag: 'auto', agentId, estimateUsd, startUsd: spentOn(card) }
    const plan = [...run.plan, entry]
    this.saveRun({
      plan,
      sprints: run.sprints?.map(phase =>
        phase.id === sprintId
          ? { ...phase, cardIds: [...phase.cardIds, cardId], estimateUsd: sprintEstimate({ plan }, sprintId) }
          : phase,
      ),
      plannedCardIds: [...(run.plannedCardIds ?? []), cardId],
      estimateUsd: planEstimate({ ...run, plan }).usd,
    })
  },
}

/** What a card of a plan should cost on average, which is all that is known of one without an estimate. */
const usualEstimate = (plan: readonly PlanEntry[]): number | undefined => {
  const known = plan.flatMap(({ estimateUsd }) => estimateUsd ?? [])
  return known.length ? roundToCents(sum(known) / known.length) : undefined
}
