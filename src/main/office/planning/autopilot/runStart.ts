/** A draft becomes a live run: what the person ticked is carried out on the board, once. */
import { dollars } from '../../../../shared/basics/dollars'
import { unique } from '../../../../shared/basics/lists'
import { roundToCents } from '../../../../shared/basics/roundToCents'
import { withFields } from '../../../../shared/basics/withFields'
import { plural } from '../../../../shared/basics/words'
import { isUnstartedColumn, spentOn } from '../../../../shared/board/board'
import type { PlanEntry, PlanSplit } from '../../../../shared/planning/autopilot'
import type { SplitChild } from '../../../../shared/planning/consolidation'
import { activeMerges, mergedAway, mergedFields } from '../../../../shared/planning/merges'
import { suggestSplits } from '../../../../shared/planning/optimize'
import { entriesOf, entryCost } from '../../../../shared/planning/run/runRules'
import { applySelection } from '../../../../shared/planning/run/selection'
import { unlimitedUsage } from '../../../accounts/devFlags'
import type { Office } from '../../office'
import { withDraft } from '../../tasks/startButton'
import { digestOf } from '../cardPlans'

export const runStartMethods = {
  runAutopilot(this: Office): void {
    if (this.state.autopilot.status !== 'awaiting') return
    this.splitting = undefined
    const shown = this.withExclusions(this.state.autopilot)
    this.saveRun(applySelection(shown, this.doneInRun()))
    // Before the merges, or a draft would take the place of what its card got from another.
    for (const { entry, card } of this.openRunCards()) if (!entry.skipped) this.applyDraft(card)
    this.applyMerges()
    this.applySplits()
    const plan = this.adoptEntries(this.state.autopilot.plan)
    const live = plan.filter(({ skipped }) => !skipped)
    this.putFirstInToDo(live.map(({ cardId }) => cardId))

    const { budgetUsd } = this.state.autopilot
    const planned = new Set(plan.map(({ cardId }) => cardId))
    const { bundles, estimateUsd } = this.withBundles({ ...this.state.autopilot, plan, merges: [] })
    this.saveRun({
      status: 'running',
      plan,
      plannedCardIds: [...planned],
      bundles,
      estimateUsd,
      startedAt: Date.now(),
      summary: undefined,
      checkpoint: undefined,
      checked: [...this.doneInRun()],
      decisions: [],
    })
    this.refreshNewCards()

    const auto = live.filter(({ tag }) => tag === 'auto').length
    const cap = budgetUsd === undefined ? '' : `, up to ${dollars(budgetUsd)}`
    this.tellTechnical(
      `Autopilot is running ${plural(auto)}${cap}. It skips the ${plan.length - auto} that need you or are unchecked.`,
    )
    if (cap && unlimitedUsage()) this.tellTechnical('Unlimited usage is on, so the cap stops nothing.')
    this.note(
      this.leadId,
      'The user started the Autopilot plan. The cards run on their own now; you hear as each finishes.',
    )
    this.pumpAutopilot()
  },

  putFirstInToDo(this: Office, cardIds: readonly string[]): void {
    const cards = this.board.withIds(unique([...cardIds, ...this.board.idsIn('todo')]))
    for (const [order, card] of cards.filter(({ column }) => column === 'todo').entries()) {
      if (card.order !== order) this.board.put({ ...card, order })
    }
    this.saveBoard()
  },

  /** Carries out the ticked merges. Cards that can't be merged any more both run as planned. */
  applyMerges(this: Office): void {
    for (const { keepId, dropId, reason } of activeMerges(this.state.autopilot)) {
      const entries = entriesOf(this.state.autopilot.plan)
      const [keep, drop] = [keepId, dropId].map(
        id => entries.has(id) && !entries.get(id)?.skipped && this.board.get(id),
      )
      if (!keep || !drop || drop.column === 'done' || drop.taskId) continue
      // One that was started meanwhile would never hear of the other's work.
      if (!isUnstartedColumn(keep.column) || this.mergeWouldLoop(keepId, [dropId])) continue
      this.saveSections(keep, mergedFields(keep, drop))
      this.closeAsMerged(drop, keep)
      this.tellTechnical(`Merged “${drop.title}” into “${keep.title}”: ${reason}`)
    }
  },

  /** Carries out the ticked splits. */
  applySplits(this: Office): void {
    for (const { cardId, children, selected, read } of this.state.autopilot.splits ?? []) {
      const entry = entriesOf(this.state.autopilot.plan).get(cardId)
      if (selected === false || !entry || entry.skipped) continue
      // The smaller cards know nothing of what it was given since.
      if (read === undefined || read === digestOf([this.board.get(cardId)])) this.splitCard(cardId, children)
      else
        this.tellTechnical(
          `Didn't split “${this.titleOf(cardId)}”: it has been changed since the split was planned.`,
        )
    }
  },

  /** The smaller cards take the large one's place in the plan. */
  splitEntry(
    this: Office,
    parent: PlanEntry,
    ids: readonly string[],
    children: readonly Pick<SplitChild, 'after'>[],
  ): void {
    const { after = [], estimateUsd } = parent
    const parts = ids.map((cardId, at): PlanEntry => ({
      ...parent,
      cardId,
      after: [...after, ...ids.filter((_, other) => other < at && children[at]?.after?.includes(other))],
      ...(estimateUsd !== undefined && { estimateUsd: roundToCents(estimateUsd / ids.length) }),
    }))
    this.replaceEntry(parent.cardId, parts)
  },

  /**
   * Has others take a card's place in the plan, whose work they take over. What befell it stays with it, but for its
   * cost. The board stays as it is: what the person put off doesn't start by that.
   */
  replaceEntry(this: Office, cardId: string, others: readonly PlanEntry[]): void {
    const { autopilot: run } = this.state
    const before = this.autopilotEntry(cardId)
    const usd = before && entryCost(before, this.board.get(cardId))
    const entries = others.map((entry, at) =>
      withFields(entry, {
        failed: undefined,
        failedAt: undefined,
        retries: undefined,
        turnRetries: undefined,
        stalled: undefined,
        startUsd: before && spentOn(this.board.get(entry.cardId)),
        earlierUsd: at ? undefined : usd || undefined,
      }),
    )
    const inPlace = (ids: readonly string[]): readonly string[] =>
      ids.flatMap(id => (id === cardId ? others.map(entry => entry.cardId) : id))
    this.saveRun({
      plan: run.plan.flatMap(entry => (entry.cardId === cardId ? entries : entry)),
      sprints: run.sprints?.map(phase => ({ ...phase, cardIds: inPlace(phase.cardIds) })),
      plannedCardIds: run.plannedCardIds && inPlace(run.plannedCardIds),
    })
    if (before) this.releaseCards(others.map(entry => entry.cardId))
    this.refreshNewCards()
  },

  /** Has the draft's large cards looked at for splits, as they will be once their drafted briefs count. */
  async planSplits(this: Office): Promise<void> {
    if (this.state.autopilot.status !== 'awaiting') return
    const request = (this.splitting = Symbol('splits'))
    const cards = () => {
      const dropped = mergedAway(this.state.autopilot)
      return this.openRunCards().flatMap(({ card }) => (dropped.has(card.id) ? [] : withDraft(card)))
    }
    const read = new Map(cards().map(card => [card.id, digestOf([card])]))
    // Without an answer the cards run whole.
    const found = await suggestSplits(cards, this.onSide(this.splitAsk), this.settings.hotFiles).catch(
      () => undefined,
    )
    if (!found || this.splitting !== request) return
    const { splits = [] } = this.state.autopilot
    const wasUnticked = (id: string): boolean =>
      splits.some(split => split.id === id && split.selected === false)
    this.saveRun({
      splits: found.map((split): PlanSplit =>
        withFields<PlanSplit>(split, {
          read: read.get(split.cardId),
          selected: wasUnticked(split.id) ? false : undefined,
        }),
      ),
    })
  },
}
