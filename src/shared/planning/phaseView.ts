/** Where the cards and the phases of an Autopilot plan stand, and what a finished card changed. */
import { sum, unique } from '../basics/lists'
import { dotted, plural } from '../basics/words'
import type { BoardCard } from '../board/board'
import type { ChangelogEntry } from '../board/changelog'
import { cardsById } from '../board/cardIndex'
import type { OutputEntry } from '../chat/work'
import { needOfCard, type Standings, waitsByItself } from '../standing/cardNeeds'
import type { Tasks } from '../tasks/taskStates'
import { findTask, isUnderWay } from '../tasks/taskStates'
import type { AutopilotRun, PlanEntry, RunPhase } from './autopilot'
import { entriesOf } from './run/runRules'
import { isWorkedOn, runSpend } from './runLines'
import { money } from './runWords'

export type PlanCardState = 'excluded' | 'skipped' | 'done' | 'waiting on you' | 'running' | 'queued'

export const PLAN_STATE_LABEL: Readonly<Record<PlanCardState, string>> = {
  excluded: 'Not in this run',
  skipped: 'Skipped',
  done: 'Done',
  'waiting on you': 'Waiting on you',
  running: 'Running',
  queued: 'Queued',
}

export const cardState = (
  { cardId, tag, excluded, skipped, failed, heldBy }: PlanEntry,
  office: Standings,
): PlanCardState => {
  const { board, tasks } = office
  const { status, blockers = [] } = office.autopilot
  if (excluded) return 'excluded'
  const card = cardsById(board).get(cardId)
  if (!card) return 'skipped'
  if (card.column === 'done') return 'done'
  // What goes on by itself, as after a limit, waits for nobody.
  if (card.needsInput) return waitsByItself(card.needsInput, office) ? 'queued' : 'waiting on you'
  if (blockers.some(({ askerId, cardId: held }) => askerId && held === cardId)) return 'waiting on you'
  if (skipped) {
    if (needOfCard(card, office)) return 'waiting on you'
    // The person may have started it since.
    return isWorkedOn(card, tasks) ? 'running' : 'skipped'
  }
  if (tag === 'needs-you' && status !== 'awaiting')
    return needOfCard(card, office) ? 'waiting on you' : 'queued'
  // Finished work that waits for their yes, or couldn't land.
  if (card.column === 'review' && blockers.some(blocker => blocker.cardId === cardId)) return 'waiting on you'
  if (card.column === 'review' || isWorkedOn(card, tasks)) return 'running'
  if (
    heldBy &&
    blockers.some(({ kind, waiting }) => kind === 'replan' && waiting.some(held => held.cardId === cardId))
  )
    return 'waiting on you'
  // The run has given such a card up, and doesn't start it again by itself, or can't start it.
  return failed || needOfCard(card, office) ? 'waiting on you' : 'queued'
}

export type PhaseHeader = {
  readonly cards: number
  readonly estimateUsd: number
  /** How many of its cards only the person can do, and whether that is all of them. */
  readonly needYou: number
  readonly onlyYou: boolean
  readonly finished: boolean
  /** Whether it shows its cards, until the person chooses. */
  readonly open: boolean
  readonly line: string
}

/** `states` are by card id, and `currentId` is the phase under way. */
export const phaseView = (
  run: AutopilotRun,
  phase: RunPhase,
  index: number,
  states: ReadonlyMap<string, PlanCardState>,
  board: readonly BoardCard[],
  currentId: string | undefined,
): PhaseHeader => {
  const plan = phase.cardIds.flatMap(id => entriesOf(run.plan).get(id) ?? [])
  const standing = plan.map(({ cardId }) => states.get(cardId) ?? 'queued')
  const isDraft = run.status === 'awaiting'
  const cards = plan.length
  const estimateUsd = sum(plan.map(entry => entry.estimateUsd ?? 0))
  const needYou = plan.filter(({ tag }) => tag === 'needs-you').length
  const onlyYou = cards > 0 && needYou === cards
  const finished = !isDraft && cards > 0 && !standing.includes('queued') && !standing.includes('running')
  // Nothing else on the tab names the cards that only the person can do.
  const isHeldHere = run.status === 'waiting' && standing.includes('waiting on you')
  const opens = isDraft ? index === 0 && !onlyYou : phase.id === currentId || isHeldHere
  const open = !phase.viewed && opens
  const line = finished
    ? dotted(`${standing.filter(state => state === 'done').length} done`, money(runSpend({ plan }, board)))
    : dotted(
        plural(cards),
        `~${money(estimateUsd)}`,
        needYou > 0 && `${needYou} ${needYou === 1 ? 'needs' : 'need'} you`,
      )
  return { cards, estimateUsd, needYou, onlyYou, finished, open, line }
}

type ChangeSummary = {
  readonly summary: string | undefined
  /** The paths of pictures. */
  readonly shots: readonly string[]
}

const MOST_SHOTS = 6

/** What there is to see of a card's work before it is approved. */
export const changeSummary = (
  { id, taskId }: BoardCard,
  tasks: Tasks,
  outputs: readonly OutputEntry[],
  changelog: readonly ChangelogEntry[] = [],
): ChangeSummary => {
  const task = findTask(tasks, taskId)
  if (!task) return { summary: undefined, shots: [] }
  const { agentId, createdAt, updatedAt } = task
  // What the agent wrote outside of these belongs to other work. Work that was sent back had runs before its last.
  const runs = [
    { agentId, startedAt: createdAt, at: isUnderWay(task) ? Infinity : updatedAt },
    ...changelog.filter(({ kind, cardId }) => kind === 'finished' && cardId === id).toReversed(),
  ]
  const written = runs.flatMap(({ startedAt = Infinity, ...run }) =>
    outputs.filter(({ agentId: by, at }) => by === run.agentId && at >= startedAt && at <= run.at),
  )
  const { changedFiles = [], madeFiles = [] } = task
  const shots = unique([...changedFiles, ...madeFiles, ...written.map(({ path }) => path)])
    .filter(path => /\.(?:png|jpe?g|gif|webp)$/i.test(path))
    .slice(0, MOST_SHOTS)
  return { summary: task.result?.trim() || undefined, shots }
}
