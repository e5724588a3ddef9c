/** When a card's work went another way than planned, the cards after it wait while the lead checks their plans again. */
import { isAcp } from '../../../../shared/accounts/plans'
import type { Proposal, ReplannedCard } from '../../../../shared/agents/proposals'
import { cutText } from '../../../../shared/basics/cutText'
import type { BoardCard } from '../../../../shared/board/board'
import { appendSection } from '../../../../shared/board/briefs'
import type { PlanEntry } from '../../../../shared/planning/autopilot'
import { inRun } from '../../../../shared/planning/autopilotFixes'
import { recheckRequest } from '../../../../shared/planning/run/plannerPrompts'
import { approachChanged, depsOf, runLive } from '../../../../shared/planning/run/runRules'
import { refusal, type ToolReply } from '../../../tools/toolReply'
import type { Office } from '../../office'
import { digestOf } from '../cardPlans'
import type { Planning } from './planning'

type RecheckAnswer = {
  readonly cardId: string
  readonly changes?: readonly (Partial<ReplannedCard> & Pick<ReplannedCard, 'cardId' | 'why'>)[]
}

const LONGEST_REPORT = 4000

export const replansMethods = {
  /** Holds the cards after one whose report says so. Gives what a lead without side sessions is to do about it. */
  holdForReplan(this: Office, { id, title }: BoardCard, report: string): string {
    if (!this.isInRun(id) || !approachChanged(report)) return ''
    const held = this.openRunCards().flatMap(({ entry, card }) =>
      inRun(entry) && depsOf(entry, card).includes(id) ? card : [],
    )
    if (!held.length) return ''
    this.changeEntries(({ cardId }) => (held.some(card => card.id === cardId) ? { heldBy: id } : undefined))
    const request = recheckRequest(id, held)
    if (isAcp(this.mustGet(this.leadId).config)) return request
    void this.recheck(
      id,
      `Report on “${title}” (card ${id}):\n${cutText(report, LONGEST_REPORT)}\n\n${request}`,
    )
    return ''
  },

  /** A re-check that fails has found nothing, so its cards run as planned. */
  async recheck(this: Office, cardId: string, prompt: string): Promise<void> {
    const held = this.openRunCards().filter(({ entry }) => entry.heldBy === cardId)
    const read = new Map(held.map(({ card }) => [card.id, digestOf([card])]))
    const cardIds = [...read.keys()]
    const planning: Planning = { kind: 'recheck', cardId, cardIds, read, stop: new AbortController() }
    this.rechecks.get(cardId)?.stop.abort()
    // Before anything waits, or the pump that is due would end the hold.
    this.rechecks.set(cardId, planning)
    const problem = await this.runPlanner(planning, prompt).catch(String)
    if (problem) console.error(`Couldn't re-check the plan of ${this.projectName}`, problem)
    if (this.rechecks.get(cardId) === planning) this.rechecks.delete(cardId)
    this.pumpAutopilot()
  },

  /** Takes what a re-check found. A lead that checks in a turn of its own has no `planning`. */
  takeRecheck(
    this: Office,
    planning: Planning | undefined,
    { cardId, changes = [] }: RecheckAnswer,
  ): ToolReply {
    const { autopilot: run } = this.state
    // The person may edit a card while the lead thinks about it.
    const read = planning?.kind === 'recheck' ? planning.read : undefined
    const entries = run.plan.filter(({ heldBy }) => heldBy === cardId)
    const isAsked = !planning || this.rechecks.get(cardId) === planning
    if (!runLive(run) || !entries.length || !isAsked) {
      return refusal('No Autopilot card is waiting on a re-check of that card.')
    }
    if (planning) planning.answered = true
    // What an earlier report on the same card led to no longer holds.
    this.declineReplans(cardId)
    const kept = changes
      .map(change => ({
        ...change,
        brief: change.brief?.trim() ?? '',
        doneWhen: change.doneWhen?.trim() ?? '',
        read: read?.get(change.cardId) ?? digestOf([this.board.get(change.cardId)]),
      }))
      .filter(
        change => (change.brief || change.doneWhen) && entries.some(entry => entry.cardId === change.cardId),
      )
    if (!kept.length) {
      this.changeEntries(({ heldBy }) => (heldBy === cardId ? { heldBy: undefined } : undefined))
      this.pumpSoon()
      return { text: `They still fit; ${entries.length === 1 ? 'it runs' : 'they run'} as planned.` }
    }
    const { id } = this.createProposal({
      kind: 'autopilot',
      fromId: this.leadId,
      agent: { name: 'Autopilot', role: 'Runs the board', instructions: '' },
      members: [],
      autopilot: { entries, totalUsd: 0, changedCardId: cardId, changes: kept },
    })
    this.saveRun({ proposalId: id })
    return {
      text: `Asked the user to approve the re-plan (proposal ${id}). The cards after it wait until they decide; everything else keeps running.`,
    }
  },

  /** The person's word on a re-plan. Without their yes, the cards that it was about stay out of the run. */
  decideAutopilot(this: Office, proposal: Proposal, approve: boolean): void {
    const status = approve ? 'approved' : 'declined'
    this.saveProposal({ ...proposal, status })
    const { changedCardId = '', changes } = proposal.autopilot ?? {}
    if (!changes) return
    if (approve) for (const change of changes) this.replanCard(change)
    const skipped = `Its re-plan wasn't approved after “${this.titleOf(changedCardId)}” changed approach.`
    this.changeEntries(({ heldBy }) =>
      heldBy === changedCardId
        ? { heldBy: undefined, ...(!approve && { skipped, skippedByChoice: true }) }
        : undefined,
    )
    this.saveRun({ proposalId: this.openReplans().at(-1)?.id })
    this.note(this.leadId, `The user ${status} the Autopilot re-plan (proposal ${proposal.id}).`)
    this.pumpAutopilot()
  },

  replanCard(this: Office, { cardId: id, brief, doneWhen, read }: ReplannedCard): void {
    const before = this.board.get(id)
    if (!before) return
    if (read !== undefined && read !== digestOf([before])) {
      // It was edited since, and keeps that beside the new plan.
      const text = [brief, doneWhen && `## Done when\n\n${doneWhen}`].filter(Boolean).join('\n\n')
      const description = appendSection(before.description, 'Updated plan', text)
      return void this.saveCard({ id, description }, this.leadId)
    }
    // A brief without sections clears the card's own, so its Done when comes after it.
    const card = brief ? this.saveCard({ id, description: brief }, this.leadId) : before
    const criteria = doneWhen || card.doneWhen || before.doneWhen
    if (criteria !== card.doneWhen) this.saveCard({ id, doneWhen: criteria }, this.leadId)
  },

  /** The re-plans that wait for the person: all, or those after one card. */
  openReplans(this: Office, cardId?: string): readonly Proposal[] {
    return this.openProposals().filter(
      ({ autopilot }) => autopilot?.changes && (!cardId || autopilot.changedCardId === cardId),
    )
  },

  /** Takes back re-plans that there is nothing left to decide about. */
  declineReplans(this: Office, cardId?: string): void {
    for (const proposal of this.openReplans(cardId)) {
      this.withdrawProposalNotice(proposal)
      this.saveProposal({ ...proposal, status: 'declined' })
      this.saveRun({ proposalId: this.openReplans().at(-1)?.id })
    }
  },

  /** Whether a card is held until the person has decided about its new plan. */
  awaitsReplan(this: Office, { heldBy }: PlanEntry): boolean {
    return heldBy !== undefined && !this.rechecks.has(heldBy) && this.openReplans(heldBy).length > 0
  },

  /** Ends the holds that no re-check and no re-plan stands behind any more. Gives whether a re-check is to end others. */
  keepHolds(this: Office): boolean {
    const lead = this.agents.get(this.leadId)
    const isInTurn = lead !== undefined && isAcp(lead.config) && (lead.running || lead.queue.length > 0)
    const stays = (cardId: string): boolean =>
      isInTurn || this.rechecks.has(cardId) || this.openReplans(cardId).length > 0
    this.changeEntries(({ heldBy }) => (heldBy && !stays(heldBy) ? { heldBy: undefined } : undefined))
    return this.state.autopilot.plan.some(
      entry => entry.heldBy && this.unfinished([entry.cardId]).length > 0 && !this.awaitsReplan(entry),
    )
  },
}
