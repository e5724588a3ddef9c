/** The person's choice of a plan's phases and cards, and what follows from it. */
import { sum } from '../../basics/lists'
import { withFields } from '../../basics/withFields'
import { type Board, lookupIn } from '../../board/cardIndex'
import type { AutopilotRun, PlanEntry } from '../autopilot'

export type Choice = { readonly sprintId?: string; readonly cardId?: string; readonly selected: boolean }

/** A run with a phase or a card ticked or unticked; nothing when it has neither. */
export const select = (
  run: AutopilotRun,
  { sprintId, cardId, selected }: Choice,
): AutopilotRun | undefined => {
  const phase = run.sprints?.find(({ id }) => id === sprintId)
  const entry = run.plan.find(each => each.cardId === cardId)
  if (!phase && !entry) return undefined
  return withFields(run, {
    sprints: run.sprints?.map(each => (each === phase ? { ...each, selected } : each)),
    plan: run.plan.map(each => (each === entry ? { ...each, selected } : each)),
  })
}

/** A draft as it would run now: without the cards that are gone from the board, or done, since it was made. */
export const stillToRun = (run: AutopilotRun, board: Board): AutopilotRun => {
  const cards = lookupIn(board)
  const isOpen = (id: string): boolean => (cards.get(id)?.column ?? 'done') !== 'done'
  if (run.plan.every(({ cardId }) => isOpen(cardId))) return run
  return withFields(run, {
    plan: run.plan.filter(({ cardId }) => isOpen(cardId)),
    sprints: run.sprints?.map(phase => ({ ...phase, cardIds: phase.cardIds.filter(isOpen) })),
    merges: run.merges?.filter(({ keepId, dropId }) => isOpen(keepId) && isOpen(dropId)),
    splits: run.splits?.filter(({ cardId }) => isOpen(cardId)),
    bundles: run.bundles
      ?.map(bundle => ({ ...bundle, cardIds: bundle.cardIds.filter(isOpen) }))
      .filter(({ cardIds }) => cardIds.length > 1),
  })
}

type SelectionFacts = {
  readonly done: ReadonlySet<string>
  readonly titleOf: (cardId: string) => string
  /** The cap stays as it is, as it does once the run has begun. */
  readonly keepCap?: boolean
}

/** A run with the reason on each card that the choice keeps from running, and the cap of the phases that are left. */
export const recomputeExclusions = (
  run: AutopilotRun,
  { done, titleOf, keepCap }: SelectionFacts,
): AutopilotRun => {
  const { sprints = [], capEdited } = run
  const excluded = new Map<string, string>()
  for (const { cardId, sprintId, selected } of run.plan) {
    if (selected === false) excluded.set(cardId, 'Unchecked.')
    else if (sprints.some(phase => phase.id === sprintId && !phase.selected)) {
      excluded.set(cardId, 'Its sprint is unchecked.')
    }
  }
  for (let known = -1; known < excluded.size;) {
    known = excluded.size
    for (const { cardId, after } of run.plan) {
      const cause = after?.find(id => excluded.has(id) && !done.has(id))
      if (cause && !excluded.has(cardId))
        excluded.set(cardId, `After “${titleOf(cause)}”, which is unchecked.`)
    }
  }
  const plan = run.plan.map(entry => withFields(entry, { excluded: excluded.get(entry.cardId) }))
  if (capEdited || keepCap || !sprints.length) return { ...run, plan }
  const left = sprints.filter(({ id }) => plan.some(entry => entry.sprintId === id && !entry.excluded))
  return { ...run, plan, budgetUsd: sum(left.map(({ budgetUsd = 0 }) => budgetUsd)) }
}

/** A run that has set aside the cards which are excluded, and taken back those that were ticked again. */
export const applySelection = (run: AutopilotRun, done: ReadonlySet<string>): AutopilotRun => {
  const applied = (entry: PlanEntry): PlanEntry => {
    const { cardId, excluded, skipped, unchecked } = entry
    if (done.has(cardId) || (skipped && !unchecked)) return entry
    return withFields(entry, { skipped: excluded, unchecked: excluded ? true : undefined })
  }
  return { ...run, plan: run.plan.map(applied) }
}
