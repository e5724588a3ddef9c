/** The way into all scheduling, and how the active sprints work their To do column by themselves. */
import type { BoardCard } from '../../../shared/board/board'
import { pickPullForward } from '../../../shared/planning/pullForward'
import { pausedByHand, runLive } from '../../../shared/planning/run/runRules'
import { pickRunnable } from '../../../shared/planning/runnable'
import type { Sprint } from '../../../shared/planning/sprints'
import { appView } from '../../basics/appView'
import type { Office } from '../office'

export const sprintPumpMethods = {
  /** Starts all that may start now. Whatever can free or add work calls this; twice does no harm. */
  pumpSprints(this: Office): void {
    if (this.disposed) return
    // The budget, or what counts toward it, may have changed.
    for (const sprint of this.sprints) if (this.worksSprint(sprint)) this.checkSprintBudget(sprint.id)
    this.answerSprintParks()
    this.pumpAutopilot()
    this.retryLandings()
    const { autopilot: run } = this.state
    // What Go was said to is about to be that run's, under its cap. And to pause means that nothing new starts.
    const isHeld = (run.status === 'planning' && run.runWhenPlanned) || pausedByHand(run)
    if (!this.sprintAutoRuns() || isHeld) return
    for (const sprint of this.sprints) if (this.worksSprint(sprint)) this.pumpSprint(sprint)
    this.fillIdleFromSprints()
  },

  /** Whether an active sprint may start its cards unasked. */
  sprintAutoRuns(this: Office): boolean {
    const lead = this.agents.get(this.leadId)
    return this.settings.autoApproveTasks || (!!lead && this.liveMode(lead) === 'bypassPermissions')
  },

  /** Whether a sprint's cards start here. Of a team's computers it is the one that started the sprint, or all would. */
  worksSprint(this: Office, { id, status, paused }: Sprint): boolean {
    return status === 'active' && !paused && (!this.isShared() || this.state.startedSprints.includes(id))
  },

  /** Whether it is a card's sprint that starts it, once there is room. */
  isSprintsToStart(this: Office, { sprintId }: BoardCard): boolean {
    const sprint = this.sprintById(sprintId)
    return sprint !== undefined && this.worksSprint(sprint) && this.sprintAutoRuns()
  },

  pumpSprint(this: Office, sprint: Sprint): void {
    const ready = this.readyIn(sprint)
    if (!ready.length || this.leftInSprint(sprint) <= 0) return
    const taken = this.busyAgents()
    const candidates = ready.flatMap(card => {
      const { assignee = '' } = card
      if (taken.has(assignee)) return []
      taken.add(assignee)
      return this.schedulable(card)
    })
    const running = this.cardsAtWork().filter(
      ({ card }) => card.sprintId === sprint.id && !this.isQueued(card),
    )
    const slots = this.parallelNow().n - running.length
    const { start, waits } = pickRunnable(candidates, this.editing(), slots, this.settings.hotFiles)
    for (const card of ready) this.setOverlapWait(card, waits.get(card.id))
    for (const { id } of start) {
      const card = this.board.get(id)
      if (card) this.startScheduled(card)
    }
  },

  /** A sprint's cards that could start, in their order. Those of a live run are the run's to start. */
  readyIn(this: Office, { id }: Sprint): readonly BoardCard[] {
    return this.board
      .inSprint(id)
      .filter(card => this.mayStart(card) && !this.isInRun(card.id) && !comesLater(this, card))
      .toSorted((a, b) => a.order - b.order)
  },

  /**
   * Gives agents with nothing to do in the active sprints a card of a later one, or of To do: one that lay there when the
   * person last started a sprint.
   */
  fillIdleFromSprints(this: Office): void {
    const { fillIdle, hotFiles } = this.settings
    if (!fillIdle?.sprints || appView() === 'simple') return
    if (runLive(this.state.autopilot) || this.budgetStop()) return
    const active = this.sprints.filter(({ status }) => status === 'active')
    if (!active.some(sprint => this.worksSprint(sprint))) return
    const busy = this.busyAgents()
    const slots = this.parallelNow().n - this.cardsAtWork().length
    for (const { assignee = '' } of active.flatMap(sprint => this.readyIn(sprint))) busy.add(assignee)
    const idle = this.workers().filter(id => !busy.has(id))
    if (!idle.length || slots <= 0) return

    const { spare } = this.state
    const planned = this.sprints.flatMap(({ id, status, cardIds }) => {
      if (status !== 'planning') return []
      const cards = this.board.withIds(cardIds.filter(cardId => spare.includes(cardId)))
      return { fromSprint: id, cards: cards.filter(({ sprintId }) => sprintId === id) }
    })
    const others = this.spareCards(spare).filter(({ sprintId }) => !active.some(({ id }) => id === sprintId))
    const picks = pickPullForward({
      idle,
      sources: [...planned, { cards: others }],
      running: this.editing(),
      slots,
      budgetLeftUsd: this.leftToday(),
      schedulable: card => this.schedulable(card),
      waitsOn: card => !this.mayStart(card) || comesLater(this, card),
      proposed: card => this.isProposedDraft(card),
      hot: hotFiles,
    })
    for (const { card, fromSprint } of picks) this.startPulled(card, fromSprint)
  },
}

/** Whether a card comes after others that are yet to be done. */
const comesLater = (office: Office, card: BoardCard): boolean => office.unfinished(card.blockedBy).length > 0
