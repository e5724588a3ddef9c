/** What a run's record says of its cards: what each waits on, what they cost, and which are left for the person. */
import { sum, unique } from '../../basics/lists'
import { type BoardCard, spentOn } from '../../board/board'
import { type Board, lookupIn } from '../../board/cardIndex'
import { isPerson } from '../../board/people'
import type { AutopilotRun, PlanEntry } from '../autopilot'

/** The run of a project that never had one. */
export const idleRun: AutopilotRun = { status: 'idle', plan: [] }

/** Whether a run can still start or finish cards. */
export const runLive = ({ status }: Pick<AutopilotRun, 'status'>): boolean =>
  status === 'running' || status === 'waiting' || status === 'paused' || status === 'checkpoint'

/** Whether a run's plan counts: it waits for its Start, or is carried out. */
export const planStands = (run: Pick<AutopilotRun, 'status'>): boolean =>
  run.status === 'awaiting' || runLive(run)

/** Whether the person paused a run. Its account and its cap pause it too, and are told as such. */
export const pausedByHand = ({ status, account, pausedAtCap }: AutopilotRun): boolean =>
  status === 'paused' && !account && !pausedAtCap

/** Whether a run starts cards without another word of the person, now or once its account can be used again. */
export const goesOnByItself = ({ status, account, pausedAtCap }: AutopilotRun): boolean =>
  status === 'running' || status === 'waiting' || (status === 'paused' && !!account && !pausedAtCap)

/** A plan's entries by their cards' ids. */
export const entriesOf = (plan: readonly PlanEntry[]): ReadonlyMap<string, PlanEntry> => {
  const entries = indexed.get(plan) ?? new Map(plan.map(entry => [entry.cardId, entry]))
  indexed.set(plan, entries)
  return entries
}

const indexed = new WeakMap<readonly PlanEntry[], ReadonlyMap<string, PlanEntry>>()

/** The entries of one phase. A run without phases is one group without an id. */
export type PhaseGroup = { readonly sprintId?: string; readonly entries: readonly PlanEntry[] }

export const phaseGroups = ({ plan, sprints }: AutopilotRun): readonly PhaseGroup[] =>
  sprints?.length
    ? sprints.map(({ id }) => ({ sprintId: id, entries: plan.filter(({ sprintId }) => sprintId === id) }))
    : [{ entries: plan }]

/** The cards that one waits on: by the plan, then by the board. */
export const depsOf = (
  entry: Pick<PlanEntry, 'after'> | undefined,
  card: Pick<BoardCard, 'blockedBy'> | undefined,
): readonly string[] => unique([...(entry?.after ?? []), ...(card?.blockedBy ?? [])])

/** Those of them that aren't done yet. */
export const openDeps = (
  entry: Pick<PlanEntry, 'after'> | undefined,
  card: BoardCard,
  board: Board,
): readonly BoardCard[] => {
  const cards = lookupIn(board)
  return depsOf(entry, card).flatMap(id => {
    const other = cards.get(id)
    return other && other.column !== 'done' ? other : []
  })
}

/** Whether only the person starts a card, whose run they stopped before it began. What people do themselves has no Start. */
export const isHeldBack = (
  { id, column, assignee }: BoardCard,
  { heldBack }: Pick<AutopilotRun, 'heldBack'>,
): boolean => column === 'todo' && !isPerson(assignee) && heldBack?.includes(id) === true

/** Why a card stopped in the run. What a person has taken on since is theirs to do, whatever stopped before. */
export const failureIn = ({ failed }: PlanEntry, { assignee }: BoardCard): string | undefined =>
  isPerson(assignee) ? undefined : failed

/** What a card has cost since it joined the run. */
export const entryCost = ({ startUsd = 0, earlierUsd = 0 }: PlanEntry, card: BoardCard | undefined): number =>
  earlierUsd + Math.max(0, spentOn(card) - startUsd)

export const runCost = ({ plan }: Pick<AutopilotRun, 'plan'>, board: Board): number => {
  const cards = lookupIn(board)
  return sum(plan.map(entry => entryCost(entry, cards.get(entry.cardId))))
}

/** What the cards of a phase should cost. */
export const sprintEstimate = ({ plan }: Pick<AutopilotRun, 'plan'>, phaseId: string): number =>
  sum(plan.map(({ sprintId, estimateUsd = 0 }) => (sprintId === phaseId ? estimateUsd : 0)))

/** Whether the run is to work on a card by itself, now or later. */
export const runsByItself = ({ tag, skipped, failed }: PlanEntry): boolean =>
  tag === 'auto' && !skipped && !failed

/** Whether a card was set aside for a reason of its own, and waits for the person to try it again or skip it. */
export const rootSkip = ({
  skipped,
  skippedBy,
  skippedByChoice,
  unchecked,
  mergedInto,
}: PlanEntry): boolean => Boolean(skipped) && !skippedBy && !skippedByChoice && !unchecked && !mergedInto

/** Whether a card in Review waits for the person: no agent reviews it, and it isn't landing by itself. */
export const awaitsApproval = ({ column, review }: BoardCard, landing: boolean): boolean =>
  column === 'review' && review?.verdict !== 'running' && !landing

/** Whether a card is left for the person. */
export const waitsOnYou = (entry: PlanEntry, card: BoardCard, landing = false): boolean => {
  if (card.column === 'done') return false
  if (entry.skipped) return rootSkip(entry)
  const asks = Boolean(entry.failed || card.needsInput || card.waiting?.blocked)
  return asks || entry.tag === 'needs-you' || awaitsApproval(card, landing)
}

/** Whether a report says that the work went another way than its brief. */
export const approachChanged = (report: string): boolean => /approach changed/i.test(report)
