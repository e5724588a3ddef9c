/** Which of a run's cards move on by themselves, which may start, and whether a phase is over. */
import { unique } from '../../../../shared/basics/lists'
import { isRecent } from '../../../../shared/basics/timestamp'
import type { BoardCard } from '../../../../shared/board/board'
import type { PlanEntry } from '../../../../shared/planning/autopilot'
import { retryTiming } from '../../../../shared/planning/autopilotFixes'
import { depsOf, openDeps, runsByItself } from '../../../../shared/planning/run/runRules'
import { isActiveTask } from '../../../../shared/tasks/tasks'
import { isStopPark } from '../../../../shared/tasks/budgetStops'
import type { Office } from '../../office'

export const motionMethods = {
  /** Whether the app itself is at a card that seems to stand still, here or on a teammate's computer. */
  isMovingOn(this: Office, cardId: string): boolean {
    const card = this.board.get(cardId)
    const { column, taskId } = card ?? {}
    if (card && this.isLandedElsewhere(card)) return true
    const status = this.taskById(taskId)?.status
    // The person may put a card in Review while its agent is still at it.
    const isAtWork = column === 'review' && isActiveTask(status)
    return isAtWork || this.landing.has(cardId) || this.isToLand(cardId) || this.settling.has(cardId)
  },

  /** Has a card count as in motion until a step has settled, so that no pump takes it for one that waits on the person. */
  async whileSettling(this: Office, cardId: string, step: () => Promise<void>): Promise<void> {
    this.settling.set(cardId, (this.settling.get(cardId) ?? 0) + 1)
    try {
      await step()
    } finally {
      const others = (this.settling.get(cardId) ?? 1) - 1
      if (others) this.settling.set(cardId, others)
      else this.settling.delete(cardId)
      this.freeWaiting()
      this.pumpSoon()
    }
  },

  /** Whether a card is worked on, checked or landed, or waits only for such cards or for room. */
  inMotion(this: Office, card: BoardCard, seen = new Set<string>()): boolean {
    const { id, column, needsInput, review, waiting } = card
    if ((column !== 'doing' && column !== 'review') || seen.has(id)) return false
    seen.add(id)
    if (this.settling.has(id)) return true
    if (this.isElsewhere(card)) return !this.isForsaken(card)
    if (needsInput) return needsInput.manager === 'asking'
    if (column === 'review') return review?.verdict === 'running' || this.isMovingOn(id)
    const head = this.board.get(card.bundledWith)
    if (head) return this.inMotion(head, seen)
    const status = this.taskById(card.taskId)?.status
    if (status !== 'waiting') return isActiveTask(status)
    const open = this.unfinished(waiting?.on)
    return !open.length || this.board.withIds(open).some(other => this.inMotion(other, seen))
  },

  /** The same, or it goes on by itself once a usage limit resets or a budget stop lifts. */
  willMove(this: Office, card: BoardCard): boolean {
    const { needsInput } = this.board.get(card.bundledWith) ?? card
    return needsInput?.reason === 'usage-limit' || isStopPark(needsInput) || this.inMotion(card)
  },

  /** The card in whose task one is to run, and without which it doesn't start. */
  headFor(this: Office, { id, taskId }: BoardCard): BoardCard | undefined {
    const headId = taskId ? undefined : this.bundleOf(id)?.cardIds[0]
    return headId === id ? undefined : this.board.get(headId)
  },

  /** The cards that have to be done before one starts: those that it waits on, and those that its riders do. */
  runWaits(this: Office, card: BoardCard): readonly BoardCard[] {
    const own = [card, ...this.ridersOf(card)]
    const open = own.flatMap(each => openDeps(this.autopilotEntry(each.id), each, this.board))
    return unique(open).filter(({ id }) => !own.some(each => each.id === id))
  },

  /** The same, where a rider waits for its bundle's first card. */
  startsAfter(this: Office, card: BoardCard): readonly BoardCard[] {
    const head = this.headFor(card)
    return head ? [head] : this.runWaits(card)
  },

  /** Whether the run may start a card, given room: now, or later without anybody's help. */
  mayStartInRun(this: Office, card: BoardCard): 'now' | 'later' | 'no' {
    const entry = this.autopilotEntry(card.id)
    if (!this.mayStart(card) || (entry && (!runsByItself(entry) || entry.heldBy))) return 'no'
    if (entry?.failedAt && isRecent(entry.failedAt, retryTiming.gapMs)) {
      this.retryLater(entry.failedAt)
      return 'later'
    }
    if (this.headFor(card)) return 'no'
    if (this.isHeldForAccount(card)) return 'later'
    const open = this.runWaits(card)
    if (!open.length) return 'now'
    return open.some(other => this.willMove(other)) ? 'later' : 'no'
  },

  /** Whether a phase still has a card that gets done without the person, and without a later phase. */
  isPending(this: Office, entries: readonly PlanEntry[]): boolean {
    const phases = this.state.autopilot.sprints ?? []
    const phaseOf = (entry?: PlanEntry): number => phases.findIndex(({ id }) => id === entry?.sprintId)
    const phase = phaseOf(entries[0])
    const known = new Map<string, boolean>()
    const comes = (card: BoardCard): boolean => {
      if (!known.has(card.id)) {
        // One that is met again on the way waits on itself.
        known.set(card.id, false)
        const entry = this.autopilotEntry(card.id)
        const isDue =
          entry !== undefined && runsByItself(entry) && phaseOf(entry) <= phase && !this.awaitsReplan(entry)
        known.set(
          card.id,
          this.willMove(card) || (isDue && this.mayStart(card) && this.startsAfter(card).every(comes)),
        )
      }
      return known.get(card.id) === true
    }
    return this.board.withIds(entries.filter(runsByItself).map(({ cardId }) => cardId)).some(comes)
  },

  /** Has the cards of a bundle run alone when its first card won't take them along, or it would wait on itself. */
  splitStuckBundles(this: Office): void {
    const looked = new Set<string>()
    for (const { card } of this.openRunCards()) {
      const bundle = card.column === 'todo' && !card.taskId ? this.bundleOf(card.id) : undefined
      const [headId = card.id] = bundle?.cardIds ?? []
      if (!bundle || headId === card.id || looked.has(headId)) continue
      looked.add(headId)
      const [head, entry] = [this.board.get(headId), this.autopilotEntry(headId)]
      if (head && entry && runsByItself(entry) && this.mayStart(head) && !waitsOnItself(this, head)) continue
      const { bundles = [] } = this.state.autopilot
      if (!bundles.includes(bundle)) this.saveCard({ id: headId, runsWith: undefined })
      else this.saveRun({ bundles: bundles.map(each => (each === bundle ? { ...each, split: true } : each)) })
      // A bundle of the board may have stood behind that of the run.
      return this.splitStuckBundles()
    }
  },

  /** A bundle's other cards are done before its work has landed, so what waits on them waits for its first card too. */
  waitForHead(this: Office, headId: string, riders: readonly BoardCard[]): void {
    if (!this.isInRun(headId)) return
    this.changeEntries(entry => {
      const { cardId, after = [] } = entry
      const card = this.board.get(cardId)
      const waitsOn = depsOf(entry, card)
      if (card?.column === 'done' || [cardId, ...waitsOn].includes(headId)) return undefined
      return riders.some(({ id }) => waitsOn.includes(id)) ? { after: [...after, headId] } : undefined
    })
  },
}

const waitsOnItself = (office: Office, head: BoardCard): boolean => {
  const before = new Set(office.runWaits(head))
  for (const card of before) for (const other of office.startsAfter(card)) before.add(other)
  return before.has(head)
}
