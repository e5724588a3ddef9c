/** What a card's face, its dialog and the lists of what needs the person say of a park and of an Autopilot run. */
import type { View } from '../app/view'
import { shortDollars } from '../basics/dollars'
import { localDay } from '../basics/localDay'
import { own } from '../basics/shapes'
import type { Timestamp } from '../basics/timestamp'
import { plural } from '../basics/words'
import { type BoardCard, type CardInput, isUnstartedColumn, type ParkReason } from '../board/board'
import { cardsById } from '../board/cardIndex'
import { isActiveTask } from '../tasks/tasks'
import type { Tasks } from '../tasks/taskStates'
import { findTask } from '../tasks/taskStates'
import type {
  AutopilotNeed,
  AutopilotRun,
  AutopilotStatus,
  Blocker,
  CheckpointMode,
  PlanEntry,
} from './autopilot'
import { GOES_ON_ELSEWHERE } from './run/blockers'
import { entriesOf, openDeps, rootSkip, runLive, runsByItself } from './run/runRules'

const NEED_LABEL: Readonly<Record<AutopilotNeed, string>> = {
  'sign-in': 'a sign-in',
  secret: 'a key or secret',
  payment: 'a payment',
  manual: 'a manual step',
  decision: 'a decision',
  outside: 'something outside the project',
}

const PARK_LABEL: Readonly<Record<ParkReason, string>> = {
  asked: 'Has a question',
  unfinished: 'Stopped to ask',
  review: 'Failed review twice',
  checks: 'Checks keep failing',
  budget: 'Ran out of budget',
  permission: 'Waiting for a permission',
  'usage-limit': 'Usage limit',
  turns: 'Used all its turns',
  loop: 'Stuck going in circles',
  destructive: 'Needs your OK',
  branch: 'Uncommitted changes',
  conflict: 'Merge conflict',
  elsewhere: 'Not on this computer',
}

/** Why a card stopped. A board from a newer version may have reasons that this one doesn't know. */
export const parkLabel = (reason: string): string => own(PARK_LABEL, reason) ?? PARK_LABEL.unfinished

/** In the order in which they are offered. */
export const CHECKPOINT_LABEL: Readonly<Record<CheckpointMode, string>> = {
  phase: 'Pause after each phase',
  card: 'Pause after each card',
  none: "Don't pause",
}

/** "$0", "$9.50", "$72". */
export const money = (usd: number | undefined): string => {
  if (usd === undefined) return ''
  return usd < 0.005 ? '$0' : shortDollars(usd)
}

/** A moment in few characters, such as "5:30am". A weekly limit resets days later, so another day is named. */
export const clock = (at: Timestamp, now: Timestamp = Date.now()): string => {
  const date = new Date(at)
  const hours = date.getHours()
  const time = `${hours % 12 || 12}:${String(date.getMinutes()).padStart(2, '0')}${hours < 12 ? 'am' : 'pm'}`
  if (localDay(at) === localDay(now)) return time
  return `${date.toLocaleDateString('en-US', { month: 'short', day: 'numeric' })}, ${time}`
}

const usageLimitText = ({ resumeAt }: Pick<CardInput, 'resumeAt'>): string =>
  resumeAt ? `Paused until ${clock(resumeAt)} (usage limit)` : 'Paused until the usage limit resets'

/** What a parked card says. */
export const parkText = (park: CardInput): string =>
  park.reason === 'usage-limit' ? usageLimitText(park) : park.question

/** What is said of a card that the plan leaves to the person without a reason. */
export const NEEDS_YOU = 'Needs you.'

/**
 * Why a live run's plan leaves a card to the person: once what that comes after is done, or once the run waits, so that none
 * stands still without a word.
 */
export const needsYou = (
  card: BoardCard,
  run: AutopilotRun,
  board: readonly BoardCard[],
): string | undefined => {
  const entry = entriesOf(run.plan).get(card.id)
  if (!runLive(run) || card.column === 'done' || card.bundledWith) return undefined
  if (entry?.tag !== 'needs-you' || entry.excluded || (entry.skipped && !rootSkip(entry))) return undefined
  const isDue = run.status === 'waiting' || !openDeps(entry, card, board).length
  return isDue ? (entryReason(entry) ?? NEEDS_YOU) : undefined
}

/** What the plan has to say of a card: the planner's own words, or what it needs of the person. */
export const entryReason = ({ reason, tag, need }: PlanEntry): string | undefined =>
  reason || (tag === 'needs-you' && need ? `Needs ${NEED_LABEL[need]}.` : undefined)

/** A plan outlives its cards. */
export const plannedTitle = (cardId: string, board: readonly BoardCard[]): string =>
  cardsById(board).get(cardId)?.title ?? 'Card removed'

export const afterTitles = ({ after = [] }: PlanEntry, board: readonly BoardCard[]): readonly string[] =>
  after.map(id => plannedTitle(id, board))

const UNDER_WAY: ReadonlySet<AutopilotStatus> = new Set(['running', 'paused', 'checkpoint'])

/** When the run will start a card that it has yet to start. */
export const runsAfter = (
  run: AutopilotRun,
  card: BoardCard,
  board: readonly BoardCard[],
  tasks: Tasks,
): string | undefined => {
  const isAhead = isUnstartedColumn(card.column) && !card.needsInput
  const entry =
    UNDER_WAY.has(run.status) && isAhead ? run.plan.find(({ cardId }) => cardId === card.id) : undefined
  const task = findTask(tasks, card.taskId)
  if (!entry || entry.excluded || !runsByItself(entry) || (task && isActiveTask(task.status)))
    return undefined
  const [before] = openDeps(entry, card, board)
  return `Autopilot · ${before ? `runs after ${before.title}` : 'up next'}`
}

/** What holds a run up: first what frees the most cards, and of two alike the account. */
export const runBlockers = ({ status, blockers = [] }: AutopilotRun): readonly Blocker[] =>
  runLive({ status })
    ? blockers.toSorted(
        (a, b) => b.unblocks - a.unblocks || Number(b.id === 'account') - Number(a.id === 'account'),
      )
    : []

/** The cards of a live run that only the person can do, without those that hold it up already. */
export const yourCards = (run: AutopilotRun, board: readonly BoardCard[]): readonly PlanEntry[] => {
  if (!runLive(run)) return []
  const held = new Set((run.blockers ?? []).map(({ cardId }) => cardId))
  return run.plan.filter(({ cardId }) => {
    const card = cardsById(board).get(cardId)
    return card && !held.has(cardId) && needsYou(card, run, board)
  })
}

/** Whether a run goes on without the person once this is over: a usage limit resets, and a service answers again. */
export const endsByItself = ({ isUnreached, forPerson, resumesAt }: Blocker): boolean =>
  (isUnreached === true && !forPerson) || resumesAt !== undefined

/** How many things a run waits for the person with. Every place that counts them goes by this. */
export const countNeeds = (run: AutopilotRun, board: readonly BoardCard[]): number =>
  runBlockers(run).filter(blocker => !endsByItself(blocker)).length + yourCards(run, board).length

/** What a run waits for that ends by itself, in one line. */
export const runWaitsFor = (run: AutopilotRun): string | undefined => {
  const blocker = runBlockers(run).find(each => endsByItself(each))
  if (!blocker) return undefined
  const { resumesAt } = blocker
  return resumesAt === undefined
    ? 'Autopilot goes on by itself once the AI service answers'
    : `Autopilot goes on by itself at ${clock(resumesAt)}, when the usage limit resets`
}

export const blockerFor = (run: AutopilotRun, cardId: string): Blocker | undefined =>
  runLive(run) ? run.blockers?.find(blocker => blocker.cardId === cardId) : undefined

export const freesLine = ({ unblocks }: Pick<Blocker, 'unblocks'>): string | undefined =>
  unblocks > 0 ? `Frees ${plural(unblocks)}` : undefined

type BlockerWords = {
  /** One sentence that says what to press. */
  readonly reason: string
  /** Of the main button. */
  readonly label: string
}

/** The Focused view never names turns or branches. */
export const blockerText = (blocker: Blocker, view: View): BlockerWords => {
  const { kind, unblocks, cardId, resumesAt } = blocker
  const isExact = view === 'developer'
  switch (kind) {
    case 'review':
      return words(
        `Finished. Approve it ${unblocks > 0 ? `so ${unblocks} more can start` : 'to wrap it up'}.`,
        'Approve',
      )
    case 'question':
      if (blocker.askerId) return words(blocker.reason, blocker.primary.label)
      return words('Has a question. Answer it to carry on.', 'Answer')
    case 'out-of-turns':
      return isExact
        ? words('Used all its turns. Carry on or skip it.', 'Carry on')
        : words('Ran out of steps. Try again or skip it.')
    case 'conflict':
      return words(
        `${isExact ? 'Merge conflict' : "Its changes clash with another card's"}. Try again or skip it.`,
      )
    case 'stuck':
      if (blocker.reason === GOES_ON_ELSEWHERE) return words(blocker.reason, 'Carry on')
      return words(
        "Waiting on work that can't finish before it. Carry on without it, or skip it.",
        'Carry on',
      )
    case 'merge':
      return words(blocker.reason)
    case 'replan':
      return words(blocker.reason, blocker.primary.label)
    case 'budget':
      return cardId
        ? words('Reached its spending limit. Let it spend more, or skip it.', 'Let it spend more')
        : words('The run reached its spending cap. Raise it to carry on.', 'Raise cap')
    case 'account':
      if (blocker.isUnreached) return words(blocker.reason, 'Try now')
      if (blocker.needsCredit) return words('Add credit to carry on.', 'Try now')
      return resumesAt
        ? words(`Usage limit reached. It picks up again at ${clock(resumesAt)}.`, 'Try now')
        : words("You're signed out. Sign in to continue.", 'Sign in')
    default:
      return words('Stopped with a problem. Try again or skip it.')
  }
}

const words = (reason: string, label = 'Try again'): BlockerWords => ({ reason, label })
