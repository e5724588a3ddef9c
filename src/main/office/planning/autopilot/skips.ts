/** Cards that a run sets aside with all that waits on them, and their way back. */
import { plural } from '../../../../shared/basics/words'
import type { BoardCard } from '../../../../shared/board/board'
import type { PlanEntry } from '../../../../shared/planning/autopilot'
import { inRun } from '../../../../shared/planning/autopilotFixes'
import { dependentsOf } from '../../../../shared/planning/run/blockers'
import { depsOf, entriesOf, rootSkip } from '../../../../shared/planning/run/runRules'
import {
  SKIPPED_BY_YOU,
  skippedByPerson,
  skippedLine,
  skippedWith,
  wasOmitted,
} from '../../../../shared/planning/run/skipped'
import { appView } from '../../../basics/appView'
import type { Office } from '../../office'

export const skipsMethods = {
  /** Sets a card aside, and those that need it. Their branches stay, and the run goes on. */
  skipCard(this: Office, card: BoardCard, why: string, byChoice = false): void {
    const { plan } = this.state.autopilot
    const dependents = dependentsOf(card.id, plan, this.board)
    const skips = new Map<string, Pick<PlanEntry, 'skipped' | 'skippedBy' | 'skippedByChoice'>>()
    skips.set(
      card.id,
      byChoice ? { skipped: SKIPPED_BY_YOU, skippedByChoice: true } : { skipped: `Skipped: ${why}` },
    )
    for (const id of dependents) {
      const needed =
        depsOf(entriesOf(plan).get(id), this.board.get(id)).find(other => skips.has(other)) ?? card.id
      skips.set(id, { skipped: skippedWith(this.titleOf(needed)), skippedBy: needed })
    }
    for (const [id, { skipped }] of skips) this.setAside(id, skipped)
    this.changeEntries(({ cardId }) =>
      skips.has(cardId)
        ? { skippedBy: undefined, failed: undefined, stalled: undefined, ...skips.get(cardId) }
        : undefined,
    )
    if (byChoice && appView() === 'simple') this.tellSkipped(card, dependents)
    else {
      const others = dependents.length ? ` ${plural(dependents.length)} that need it skipped too.` : ''
      this.tellTechnical(`Skipped “${card.title}”: ${why.replace(/\.$/, '')}.${others} The run goes on.`)
    }
    this.pumpSoon()
  },

  /** Tells an owner what goes with a job that they skipped. */
  tellSkipped(this: Office, { title }: BoardCard, dependents: readonly string[]): void {
    // Those that only the board puts after it go ahead without it.
    this.recoverSkipped()
    const out = this.board.withIds(dependents.filter(id => this.autopilotEntry(id)?.skipped))
    const hasGo = out.every(({ sprintId }) => this.sprintById(sprintId)?.status === 'active')
    this.tell(
      skippedLine(
        title,
        out.map(other => other.title),
        hasGo,
      ),
    )
  },

  setAside(this: Office, id: string, why: string | undefined): void {
    const card = this.board.get(id)
    if (!card) return
    const task = this.taskById(card.taskId)
    this.stopWorkOn(card)
    this.emit({ type: 'attention_resolved', key: `card:${id}` })
    this.saveCard({ id, needsInput: undefined, waiting: undefined, bundledWith: undefined, blocked: why })
    if (task && task.status !== 'done') {
      // What the person has stopped never starts by itself, also once the card comes back.
      const endedBy = why === SKIPPED_BY_YOU || this.isStopped(card) ? 'person' : 'itself'
      this.updateTask(task, { status: 'failed', endedBy, result: why })
      this.refreshWaiting(task.agentId)
    }
    this.moveCard(id, 'backlog')
  },

  /** Ends a card's turn and its review, and drops those that were to come. The caller says what becomes of its task. */
  stopWorkOn(this: Office, { id, taskId }: BoardCard): void {
    this.endReview(id)
    const task = this.taskById(taskId)
    if (!task) return
    this.dropTurns(task)
    this.abortTurnOf(task)
  },

  /** Brings back the cards that were set aside behind one which has cleared since. */
  recoverSkipped(this: Office): void {
    const { plan } = this.state.autopilot
    const back = plan.flatMap(entry => {
      const { skippedBy: rootId, after } = entry
      if (rootId === undefined || !inRun(entry)) return []
      const root = entriesOf(plan).get(rootId)
      const isClear = (this.board.get(rootId)?.column ?? 'done') === 'done' || (root && !root.skipped)
      // What the plan puts after a card stays out with it. A link on the board alone is dropped.
      const goesWithout = !isClear && root?.skippedByChoice && !after?.includes(rootId)
      return isClear || goesWithout ? { cardId: entry.cardId, without: goesWithout ? rootId : undefined } : []
    })
    if (!back.length) return
    for (const { cardId, without } of back) this.bringBack(cardId, without ? [without] : [])
    const ids = new Set(back.map(({ cardId }) => cardId))
    this.changeEntries(({ cardId }) =>
      ids.has(cardId) ? { skipped: undefined, skippedBy: undefined } : undefined,
    )
    this.recoverSkipped()
  },

  /** The owner says Go to these. Those that a run left out go ahead, without what was skipped and isn't among them. */
  takeUpOmitted(this: Office, cardIds: readonly string[]): void {
    for (const card of this.board.withIds(cardIds)) {
      const isOut = (id: string): boolean => {
        const other = this.board.get(id)
        return other !== undefined && skippedByPerson(other) && !cardIds.includes(id)
      }
      if (wasOmitted(card)) this.bringBack(card.id, card.blockedBy?.filter(isOut))
    }
  },

  /** Has a card that was set aside stand in To do again, no longer behind the cards `without`. */
  bringBack(this: Office, id: string, without: readonly string[] = []): void {
    const card = this.board.get(id)
    if (!card) return
    const blockedBy = card.blockedBy?.filter(other => !without.includes(other))
    this.saveCard({ id, blocked: undefined, blockedBy: blockedBy?.length ? blockedBy : undefined })
    if (card.column === 'backlog') this.moveCard(id, 'todo')
  },

  /** At opening: older versions didn't note which card another was skipped for, so it would never come back. */
  linkSkips(this: Office): void {
    const entries = entriesOf(this.state.autopilot.plan)
    this.changeEntries(entry => {
      if (!rootSkip(entry)) return undefined
      const roots = depsOf(entry, this.board.get(entry.cardId)).filter(id => {
        const { skipped, unchecked, mergedInto } = entries.get(id) ?? {}
        return skipped && !unchecked && !mergedInto
      })
      return { skippedBy: roots.find(id => entry.skipped?.includes(`“${this.titleOf(id)}”`)) ?? roots[0] }
    })
  },
}
