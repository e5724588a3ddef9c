/** Where every card of a run ended up, and what is kept of the run. */
import type { View } from '../../app/view'
import { dollars } from '../../basics/dollars'
import type { BoardCard } from '../../board/board'
import { type Board, type CardLookup, lookupIn } from '../../board/cardIndex'
import type { AutopilotRun, PlanEntry, RunRecord, RunSummary } from '../autopilot'
import { failureIn, openDeps, rootSkip, runCost } from './runRules'

/**
 * What placing a card takes besides the run and the board. summarize hands it on to placeOf
 * unread.
 */
export type SummaryContext = {
  /** The run stopped at its cap. */
  readonly capped: boolean
  /**
   * Asked only once nothing else explains why the card didn't run.
   */
  readonly hasAgent: (card: BoardCard) => boolean
  /** The person closed the card without its work. */
  readonly closed: (card: BoardCard) => boolean
  /** The person has yet to decide about a new plan for the cards after this one. */
  readonly replanned: (cardId: string) => boolean
}

/**
 * Gives each plan entry whose card is still on the board one place through placeOf, then splits
 * the entries by list in plan order. An entry whose card is gone is dropped, so the three lists
 * can add up to less than the plan.
 */
export const summarize = (run: AutopilotRun, board: Board, context: SummaryContext): RunSummary => {
  const cards = lookupIn(board)
  const placed = run.plan.flatMap(entry => {
    const card = cards.get(entry.cardId)
    if (!card) return []
    const [list, text] = placeOf(entry, card, run, cards, context)
    return { card, ref: { cardId: card.id, title: card.title }, list, text }
  })
  const inList = (name: Place[0]) => placed.filter(({ list }) => list === name)
  // A pulled card is named here as well as in its own list. One pulled before this run started
  // belongs to earlier work. Without a start time the bound is 0, which lets any pull count.
  const pulled = placed.filter(
    ({ card }) => card.pulledForward && card.pulledForward.at >= (run.startedAt ?? 0),
  )
  return {
    at: Date.now(),
    done: inList('done').map(({ ref }) => ref),
    waiting: inList('waiting').map(({ ref, text }) => ({ ...ref, question: text })),
    skipped: inList('skipped').map(({ ref, text }) => ({ ...ref, why: text })),
    costUsd: runCost(run, cards),
    ...(pulled.length > 0 && { pulled: pulled.map(({ ref }) => ref) }),
  }
}

/**
 * The first three counts show even at 0, while decisions and pulled cards drop out through the
 * filter when there are none. The full stop hangs on the amount, which comes last.
 */
export const summaryLine = (
  { done, waiting, skipped, decisions, pulled, costUsd }: RunSummary,
  view: View = 'developer',
): string =>
  [
    `${view === 'simple' ? 'The plan is' : 'Autopilot'} finished: ${done.length} done`,
    `${waiting.length} waiting on you`,
    `${skipped.length} skipped`,
    decisions?.length && `${decisions.length} decided for you`,
    pulled?.length && `${pulled.length} pulled forward`,
    `${dollars(costUsd)}.`,
  ]
    .filter(Boolean)
    .join(', ')

/** An ended run as its history keeps it. */
export const toRecord = (run: AutopilotRun, summary: RunSummary, stopped: boolean, id: string): RunRecord => {
  const { at: finishedAt, interim: _, ...outcome } = summary
  // Without a start time the run counts as started when it finished, so its duration is 0.
  const { startedAt = finishedAt, sprints = [], budgetUsd } = run
  return {
    id,
    startedAt,
    finishedAt,
    durationMs: Math.max(0, finishedAt - startedAt),
    sprints: sprints.flatMap(({ selected, goal }) => (selected ? goal : [])),
    ...outcome,
    ...(budgetUsd !== undefined && { capUsd: budgetUsd }),
    ...(stopped && { stopped }),
  }
}

/** The list that a card goes into, and what is said of it there. */
type Place = readonly ['done' | 'waiting' | 'skipped', string]

/**
 * The first rule that fits wins, so the order decides what the person reads. A merged card is
 * skipped even in Done, and a card that got done counts as done even if its entry was once
 * skipped.
 */
const placeOf = (
  entry: PlanEntry,
  card: BoardCard,
  run: AutopilotRun,
  cards: CardLookup,
  { capped, hasAgent, closed, replanned }: SummaryContext,
): Place => {
  const { mergedInto, skipped, stalled, tag, need, reason, heldBy } = entry
  const { column, needsInput, waiting, blocked } = card
  if (mergedInto) return ['skipped', skipped ?? 'Merged into another card.']
  if (column === 'done') return closed(card) ? ['skipped', 'You closed it.'] : ['done', '']
  if (skipped) return [rootSkip(entry) ? 'waiting' : 'skipped', skipped]
  // A failure outranks a question the card asks, and that outranks the label of a blocked wait.
  const question = failureIn(entry, card) ?? needsInput?.question ?? (waiting?.blocked && waiting.label)
  if (question) return ['waiting', question]
  // In any other column the stall is ignored, so a stalled card in review reads as ready for
  // review.
  if (stalled && (column === 'doing' || column === 'todo')) return ['waiting', stalled]
  if (column === 'review') return ['waiting', 'Ready for your review.']
  if (tag === 'needs-you') {
    return ['waiting', `Needs you${need ? ` (${need})` : ''}: ${reason ?? "it can't run by itself"}`]
  }
  if (column === 'doing') return ['skipped', 'Still running when the run ended.']
  // The holding card may have left the board, and then its id stands in for the title.
  if (heldBy) {
    const title = cards.get(heldBy)?.title ?? heldBy
    return replanned(heldBy)
      ? ['waiting', `“${title}” changed approach: decide about the new plan in the lead's chat.`]
      : ['skipped', `Held: “${title}” changed approach, and its plan wasn't re-approved.`]
  }
  if (blocked) return ['skipped', `Blocked: ${blocked}`]
  // Comes before the Backlog rule, so a card in Backlog with open dependencies names those
  // instead.
  const open = openDeps(entry, card, cards)
  if (open.length) return ['skipped', `Waits on ${open.map(({ title }) => `“${title}”`).join(', ')}.`]
  if (column === 'backlog') return ['skipped', "You put it off: it's in Backlog."]
  // Comes before the cap, so a card without an agent says so even in a capped run.
  if (!hasAgent(card)) return ['skipped', 'No agent on the team to run it.']
  if (capped) return ['skipped', `The run's ${dollars(run.budgetUsd ?? 0)} budget cap was reached.`]
  return ['skipped', 'Not started: the run was stopped.']
}
