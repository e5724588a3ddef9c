/** Keeping the run's record: saving it, finding a card in it, and the two lists on it that follow the board. */
import { isDeepStrictEqual } from 'node:util'
import { withFields } from '../../../../shared/basics/withFields'
import { type BoardCard, isUnstartedColumn } from '../../../../shared/board/board'
import { isPerson } from '../../../../shared/board/people'
import type { AutopilotRun, Blocker, PlanEntry } from '../../../../shared/planning/autopilot'
import { blockers } from '../../../../shared/planning/run/blockers'
import { entriesOf, planStands, runLive } from '../../../../shared/planning/run/runRules'
import type { Office } from '../../office'

/** Why no agent works on a card. */
export const PERSONS = "It's assigned to a person."
export const NO_AGENT = 'No agent on the team to run it.'
const TEAMMATES = 'A teammate does it.'

/** Of a card that was left to the person, and needs nothing more. */
export const HAS_AGENT = { tag: 'auto', need: undefined, reason: undefined } as const

/** A card of the plan that is still on the board. */
type RunCard = { readonly entry: PlanEntry; readonly card: BoardCard }

export const runRecordMethods = {
  /** Changes the run, saves it at once and tells the window. A field given without a value is removed. */
  saveRun(this: Office, patch: Partial<AutopilotRun>): void {
    // After a kill, the plan must not be ahead of the cards it names.
    if (patch.plan) this.flushBoard()
    const run = withFields(this.state.autopilot, patch)
    this.state.autopilot = { ...run, blockers: this.blockersOf(run) }
    this.saveLive()
    this.emit({ type: 'autopilot', autopilot: this.state.autopilot })
  },

  /** Changes what can be worked out again after a crash. */
  showOnRun(this: Office, patch: Partial<AutopilotRun>): void {
    this.state.autopilot = { ...this.state.autopilot, ...patch }
    this.persist()
    this.emit({ type: 'autopilot', autopilot: this.state.autopilot })
  },

  /** Changes entries of the plan, and saves the run when any differs. Gives whether one did. */
  changeEntries(this: Office, change: (entry: PlanEntry) => Partial<PlanEntry> | undefined): boolean {
    const before = this.state.autopilot.plan
    const plan = before.map(entry => {
      const patch = change(entry)
      return patch ? withFields(entry, patch) : entry
    })
    const differs = plan.some((entry, at) => entry !== before[at])
    if (differs) this.saveRun({ plan })
    return differs
  },

  changeEntry(this: Office, cardId: string, patch: Partial<PlanEntry>): void {
    this.changeEntries(entry => (entry.cardId === cardId ? patch : undefined))
  },

  /** Somebody gave a card of the plan to another agent, to a person or, in a live run, to nobody. The plan goes by that. */
  replanAssignee(this: Office, card: BoardCard): void {
    // A card of To do may be a teammate's now, or not any more.
    this.newCardsFrom = []
    this.refreshNewCards()
    const { id, assignee = '' } = card
    const { autopilot: run } = this.state
    const entry = entriesOf(run.plan).get(id)
    if (!entry) return
    if (!planStands(run)) return
    if (this.isTeammatesToDo(card)) return this.leaveToTeammate(card)
    if (entry.skipped === TEAMMATES) this.changeEntry(id, { skipped: undefined, skippedByChoice: undefined })
    if (entry.agentId === assignee) return
    const lackedAgent = entry.reason === PERSONS || entry.reason === NO_AGENT
    const lacksAgent = isPerson(assignee) ? PERSONS : !assignee && runLive(run) ? NO_AGENT : undefined
    if (lacksAgent) {
      // What the planner found that a card needs, it needs again once an agent has it back.
      const isPlanners = entry.tag === 'needs-you' && !lackedAgent
      const manual = { tag: 'needs-you', need: 'manual', reason: lacksAgent } as const
      this.changeEntry(id, { agentId: undefined, ...(!isPlanners && manual) })
    } else if (this.agents.has(assignee)) {
      this.changeEntry(id, { agentId: assignee, ...(lackedAgent && HAS_AGENT) })
    } else return
    if (run.status === 'awaiting') this.reselect()
  },

  /** A teammate means to do a card of the plan. One that they have begun already is waited for. */
  leaveToTeammate(this: Office, { id, column }: BoardCard): void {
    if (!isUnstartedColumn(column)) return
    if (runLive(this.state.autopilot)) {
      this.changeEntry(id, { skipped: TEAMMATES, skippedByChoice: true })
      return this.pumpSoon()
    }
    this.replaceEntry(id, [])
    this.reselect()
  },

  /** A card that a teammate has given to nobody. One that the run had left to them is its planned agent's again. */
  withGivenBack(this: Office, card: BoardCard): BoardCard {
    const { agentId = '', skipped } = this.autopilotEntry(card.id) ?? {}
    const isBack = !card.assignee && skipped === TEAMMATES && this.onTeam(agentId) !== undefined
    return isBack ? this.saveCard({ id: card.id, assignee: agentId }) : card
  },

  /** Somebody took waits off a card. Those that the plan has too would hold it all the same. */
  replanWaits(this: Office, { blockedBy: before = [] }: BoardCard, { id, blockedBy = [] }: BoardCard): void {
    const { autopilot: run } = this.state
    const isPlanned = planStands(run)
    const { after = [] } = (isPlanned && entriesOf(run.plan).get(id)) || {}
    const left = after.filter(other => blockedBy.includes(other) || !before.includes(other))
    if (left.length === after.length) return
    this.changeEntry(id, { after: left })
    if (run.status === 'awaiting') this.reselect()
  },

  /** A plan that waits for its start leaves out what is put off, and takes it back. */
  replanMove(this: Office, before: BoardCard, { id, column }: BoardCard): void {
    const isPutOff = column === 'backlog'
    if (isPutOff === (before.column === 'backlog') || column === 'done') return
    this.selectInDraft({ cardId: id, selected: !isPutOff })
  },

  /** Git or another program changed the board. Its cards were as in `before`. */
  replanBrought(this: Office, before: readonly BoardCard[]): void {
    const known = new Map(before.map(card => [card.id, card]))
    for (const { card } of this.openRunCards()) {
      const old = known.get(card.id)
      if (!old || old === card) continue
      this.replanMove(old, card)
      if (old.assignee !== card.assignee) this.replanAssignee(this.withGivenBack(card))
    }
  },

  /** A card's place on the plan of a run that is under way. */
  autopilotEntry(this: Office, cardId: string): PlanEntry | undefined {
    const { autopilot } = this.state
    return runLive(autopilot) ? entriesOf(autopilot.plan).get(cardId) : undefined
  },

  isInRun(this: Office, cardId: string): boolean {
    return this.autopilotEntry(cardId) !== undefined
  },

  /** The plan's cards that aren't done, in its order. */
  openRunCards(this: Office): readonly RunCard[] {
    return this.state.autopilot.plan.flatMap(entry => {
      const card = this.board.get(entry.cardId)
      return card && card.column !== 'done' ? { entry, card } : []
    })
  },

  /** The plan's cards that are. */
  doneInRun(this: Office): ReadonlySet<string> {
    const { plan } = this.state.autopilot
    return new Set(plan.flatMap(({ cardId }) => (this.board.get(cardId)?.column === 'done' ? cardId : [])))
  },

  blockersOf(this: Office, run: AutopilotRun): readonly Blocker[] {
    const replans = this.openReplans().flatMap(({ id: proposalId, autopilot }) =>
      autopilot?.changedCardId ? { proposalId, changedCardId: autopilot.changedCardId } : [],
    )
    const landing = { has: (cardId: string) => this.isMovingOn(cardId) }
    return blockers(run, this.board, landing, replans, this.askersOfCards())
  },

  refreshBlockers(this: Office): void {
    const { autopilot } = this.state
    const now = this.blockersOf(autopilot)
    // As text, since those that were read from the file have lost their empty fields.
    if (JSON.stringify(now) !== JSON.stringify(autopilot.blockers ?? [])) this.showOnRun({ blockers: now })
  },

  /** Keeps the list of To do cards that the plan doesn't cover. This runs at every save of the board. */
  refreshNewCards(this: Office): void {
    const { autopilot: run } = this.state
    const planned = planStands(run) ? run.plannedCardIds : undefined
    const toDo = planned ? this.board.idsIn('todo') : undefined
    const isKnown = [planned, toDo, run.newCards].every((part, at) => part === this.newCardsFrom[at])
    if (isKnown) return
    const covered = new Set(planned)
    const newCards = this.withoutTeammates(toDo?.filter(id => !covered.has(id)) ?? [])
    if (!isDeepStrictEqual(newCards, run.newCards ?? [])) this.showOnRun({ newCards })
    this.newCardsFrom = [planned, toDo, this.state.autopilot.newCards]
  },
}
