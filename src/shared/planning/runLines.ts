/** How an Autopilot run stands as a whole, in counts and in single lines. */
import { sum } from '../basics/lists'
import { dotted, plural } from '../basics/words'
import type { BoardCard } from '../board/board'
import type { Snapshot } from '../channels/officeEvents'
import { cardsById } from '../board/cardIndex'
import { needOfCard, type Standings } from '../standing/cardNeeds'
import { isActiveTask } from '../tasks/tasks'
import type { Tasks } from '../tasks/taskStates'
import { findTask } from '../tasks/taskStates'
import type { AutopilotRun, CheckpointResult, PlanningProgress, RunPhase, RunRecord } from './autopilot'
import { entryCost, runLive } from './run/runRules'
import { countNeeds, endsByItself, money, runBlockers } from './runWords'

type Board = readonly BoardCard[]

/** What else of the office tells whether a card waits for the person. */
type Known = Partial<Standings>

type RunCounts = { readonly done: number; readonly running: number; readonly waiting: number }

/** Each planned card that is still on the board counts once at most. */
const runCounts = (run: AutopilotRun, board: Board, tasks: Tasks, office: Known = {}): RunCounts => {
  const counts = { done: 0, running: 0, waiting: 0 }
  const asking = new Set(run.blockers?.flatMap(({ askerId, cardId }) => (askerId ? cardId : [])))
  const known = { agents: [], ...office, board, autopilot: run, tasks }
  for (const entry of run.plan) {
    const card = cardsById(board).get(entry.cardId)
    if (!card) continue
    if (card.column === 'done') counts.done++
    else if (asking.has(card.id) || needOfCard(card, known)) counts.waiting++
    else if (isWorkedOn(card, tasks)) counts.running++
  }
  return counts
}

/** Whether a card's agent or its reviewer has it. */
export const isWorkedOn = ({ column, taskId, review }: BoardCard, tasks: Tasks): boolean => {
  const task = findTask(tasks, taskId)
  // The task of a card that a teammate's agent has is on their computer.
  const isActive = task ? isActiveTask(task.status) : column === 'doing' && taskId !== undefined
  return isActive || review?.verdict === 'running'
}

/** "Autopilot · 3 done · 1 running · 2 waiting on you". */
export const statusLine = (run: AutopilotRun, board: Board, tasks: Tasks): string => {
  const { status } = run
  if (status === 'planning') return 'Autopilot · Planning…'
  if (status === 'awaiting') return 'Autopilot · Plan ready for your OK'
  const { done, running, waiting } = runCounts(run, board, tasks)
  const counts = dotted(some(done, 'done'), some(running, 'running'), some(waiting, 'waiting on you'))
  const halt = status === 'paused' ? ' paused' : status === 'checkpoint' ? ' at a checkpoint' : ''
  return dotted(`Autopilot${halt}`, counts || (status === 'finished' ? 'finished' : 'starting'))
}

/** What the board says of a run that is going. */
export const boardLinkLine = (
  run: AutopilotRun,
  board: Board,
  tasks: Tasks,
  office?: Known,
): string | undefined => {
  const { status } = run
  if (!runLive(run)) return undefined
  const plan = run.plan.filter(({ excluded }) => !excluded)
  const { done, running, waiting } = runCounts({ ...run, plan }, board, tasks, office)
  const progress = `${done} of ${plan.length}`
  if (status === 'checkpoint') return `Autopilot · Checkpoint · ${progress}`
  if (status === 'paused') return `Autopilot paused · ${progress}`
  return status === 'waiting' || (waiting > 0 && !running)
    ? 'Autopilot · Waiting on you'
    : `Autopilot running · ${progress}`
}

type NeedsYouStatus = {
  /** "Working on 2 · Waiting on you: 3 · 12 to go · $14 of $75". */
  readonly line: string
  readonly waiting: number
  /** Nothing goes on until the person acts. */
  readonly stalled: boolean
}

export const needsYouStatus = (office: RunOffice, tasks: Tasks): NeedsYouStatus => {
  const { autopilot: run, board } = office
  const { plan, account, pausedAtCap } = run
  const blockers = runBlockers(run)
  const waiting = countNeeds(run, board)
  const { running } = runCounts(run, board, tasks)
  const toGo = plan.filter(({ cardId, excluded, mergedInto, unchecked, skippedByChoice }) => {
    const card = cardsById(board).get(cardId)
    return card && card.column !== 'done' && !excluded && !mergedInto && !unchecked && !skippedByChoice
  })
  const line = dotted(
    running > 0 && `Working on ${running}`,
    waiting > 0 && `Waiting on you: ${waiting}`,
    `${toGo.length} to go`,
    spentOf(runSpend(run, board), 'of', countedCap(office)),
  )
  const isHeld = waiting > 0 && (blockers.length > 0 || run.status === 'waiting')
  const goesOnLater = blockers.some(blocker => endsByItself(blocker))
  const isStill = !goesOnLater && (!running || account !== undefined)
  return { line, waiting, stalled: isHeld && (isStill || pausedAtCap === true) }
}

type RunOffice = Pick<Snapshot, 'autopilot' | 'board' | 'unlimitedUsage'>

/** The cap that the run stops at. Under unlimited usage there is none. */
export const countedCap = ({
  autopilot,
  unlimitedUsage,
}: Pick<RunOffice, 'autopilot' | 'unlimitedUsage'>): number | undefined =>
  unlimitedUsage ? undefined : autopilot.budgetUsd

/** What the cards have cost since the run started them. */
export const runSpend = ({ plan }: Pick<AutopilotRun, 'plan'>, board: Board): number =>
  sum(
    plan.map(entry =>
      entry.startUsd === undefined ? 0 : entryCost(entry, cardsById(board).get(entry.cardId)),
    ),
  )

const FIRST_CAP_USD = 10

/** The cap to go on with: half as much again, counted from what cards side by side have spent beyond the old one. */
export const raisedCap = (run: Pick<AutopilotRun, 'plan' | 'budgetUsd'>, board: Board): number =>
  Math.ceil(Math.max(run.budgetUsd ?? 0, runSpend(run, board)) * 1.5) || FIRST_CAP_USD

export const reviewedLine = (phases: readonly Pick<RunPhase, 'viewed'>[]): string =>
  `Reviewed ${phases.filter(({ viewed }) => viewed).length} of ${plural(phases.length, 'phase')}`

export const parallelLine = (parallel: AutopilotRun['parallel']): string | undefined => {
  if (!parallel) return undefined
  const { n, reason } = parallel
  return `Up to ${n} at once: ${reason === 'set by hand' ? reason : `limited by ${reason}`}`
}

/** "Planned in 48s · 5 phases". */
export const plannedLine = (
  durationMs: number | undefined,
  phases: number,
  kind: PlanningProgress['kind'] = 'plan',
): string => {
  const seconds = Math.max(1, Math.round((durationMs ?? 0) / 1000))
  const minutes = seconds < 60 ? '' : `${Math.floor(seconds / 60)}m `
  const took = durationMs === undefined ? '' : ` in ${minutes}${seconds % 60}s`
  return `${kind === 'update' ? 'Updated' : 'Planned'}${took} · ${plural(phases, 'phase')}`
}

/** "Oct 26 · 8 done · 13 waiting · 25 skipped · $72 / $75". */
export const historyLine = ({ startedAt, done, waiting, skipped, costUsd, capUsd }: RunRecord): string =>
  dotted(
    new Date(startedAt).toLocaleDateString('en-US', { month: 'short', day: 'numeric' }),
    some(done.length, 'done'),
    some(waiting.length, 'waiting'),
    some(skipped.length, 'skipped'),
    spentOf(costUsd, '/', capUsd),
  )

/** "Phase 2 done: Sign-in". */
export const checkpointHeading = (
  { kind, sprintId, title, undone }: Pick<CheckpointResult, 'kind' | 'sprintId' | 'title' | 'undone'>,
  { sprints = [] }: AutopilotRun,
): string => {
  const number = sprints.findIndex(({ id }) => id === sprintId) + 1
  const head = kind === 'card' ? 'Done' : `Phase ${number ? `${number} ` : ''}done`
  return dotted(undone && 'Undone', `${head}: ${title}`)
}

export const needsYouBanner = (count: number): string => `Autopilot needs you: ${plural(count, 'thing')}`

const some = (count: number, words: string): string | false => count > 0 && `${count} ${words}`

/** "$14 of $75", or the amount alone without a cap. */
export const spentOf = (usd: number, between: string, cap: number | undefined): string =>
  cap ? `${money(usd)} ${between} ${money(cap)}` : money(usd)
