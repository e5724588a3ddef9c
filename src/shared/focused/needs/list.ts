/** All that waits on the owner of a business, each thing once, the most pressing first. */
import { accountProblem } from '../../accounts/apiErrors'
import { own } from '../../basics/shapes'
import type { BoardCard, CardInput } from '../../board/board'
import { cardsById } from '../../board/cardIndex'
import { needsMyReview } from '../../board/people'
import type { Snapshot } from '../../channels/officeEvents'
import type { AutopilotRun, Blocker } from '../../planning/autopilot'
import { inRun } from '../../planning/autopilotFixes'
import { isCapPark } from '../../planning/run/blockers'
import { depsOf, entriesOf, runLive } from '../../planning/run/runRules'
import { runBlockers } from '../../planning/runWords'
import { isStopPark } from '../../tasks/budgetStops'
import { findTask, type Tasks } from '../../tasks/taskStates'
import { goesOnByItself, isQuestion } from '../jobs/simpleBoard'
import { planSteps } from '../plan'
import { dollars, nameIn } from '../plainWords'
import { fromBlocker } from './blockers'
import {
  askNeed,
  autoPauseSentence,
  cardsWithNobody,
  checkpointNeed,
  hiringNeeds,
  nobodyNeed,
  pausedNeed,
  planNeed,
  replanNeed,
  setupNeed,
  startNeed,
} from './decisions'
import { line, NEED_KINDS, type NeedsYouItem } from './items'
import {
  causeOf,
  failedJob,
  finishedJob,
  heldJob,
  type Job,
  parkedJob,
  strandedJob,
  teammatesJob,
  unlandedJob,
} from './jobs'

const ALWAYS = [
  'agents',
  'board',
  'tasks',
  'proposals',
  'autopilot',
  'sprints',
  'permissions',
  'notes',
  'spendToday',
] as const
const AT_TIMES = [
  'olderTasks',
  'taskInbox',
  'firstJobSeen',
  'autoPaused',
  'autoToday',
  'dailyBudget',
  'unlimitedUsage',
  'myReviews',
  'autoStart',
  'startedHere',
] as const

/** All that the list is made from. */
export const NEEDS_FIELDS = [...ALWAYS, ...AT_TIMES] as const

export type NeedsSource = Pick<Snapshot, (typeof ALWAYS)[number]> &
  Partial<Pick<Snapshot, (typeof AT_TIMES)[number]>>

type Items = readonly NeedsYouItem[]

/** `tasks` are the office's own, for a caller that has them by id. */
export const needsYouItems = (office: NeedsSource, tasks: Tasks = office.tasks): Items => {
  const { agents, board, autopilot, permissions } = office
  const manager = agents.find(({ orchestrator }) => orchestrator)
  const plan = planSteps(office)
  const proposals = office.proposals.filter(({ status }) => status === 'proposed')
  const jobs = jobNeeds(office, tasks)
  const unlisted = cardsWithNobody(office, plan).filter(({ id }) => !jobs.some(({ cardId }) => cardId === id))
  const items = [
    ...planNeed(plan, manager),
    ...proposals.flatMap(setupNeed),
    ...checkpointNeed(autopilot),
    ...pausedNeed(autopilot),
    ...proposals.flatMap(proposal => replanNeed(proposal, board)),
    ...nobodyNeed(unlisted, manager),
    ...jobs,
    ...permissions.map(request => askNeed(request, agents)),
    ...agents.flatMap(startNeed),
    ...hiringNeeds(proposals, manager),
    ...pauseNeed(office),
  ]
  return [...items, ...dailyNeed(office, items)].toSorted((a, b) => rankOf(a) - rankOf(b))
}

const rankOf = ({ firstJob, kind }: NeedsYouItem): number => (firstJob ? -1 : NEED_KINDS.indexOf(kind))

/** The run's blockers, then what the board's cards ask, then failures, and last what waits for those in vain. */
const jobNeeds = (office: NeedsSource, tasks: Tasks): Items => {
  const { agents, board, autopilot, notes, taskInbox = [], myReviews } = office
  const blockers = runBlockers(autopilot)
  const cardAt = (id: string | undefined) => (id === undefined ? undefined : cardsById(board).get(id))
  const jobOf = (card: BoardCard): Job => {
    const task = findTask(tasks, card.taskId)
    return { card, task, name: nameIn(agents, task?.agentId) }
  }
  // What a limit of the whole team stopped goes on with that limit, which has an item of its own.
  const isOwners = (park: CardInput): boolean =>
    !goesOnByItself(park) &&
    !(isStopPark(park) && dayIsUsed(office)) &&
    !(isCapPark(park) && blockers.some(({ id }) => id === 'budget'))

  const blockerNeed = (blocker: Blocker): NeedsYouItem | undefined => {
    const card = cardAt(blocker.cardId)
    if (!card) {
      const cause = String(blocker.kind === 'account' ? autopilot.account?.at : autopilot.budgetUsd)
      return { ...fromBlocker(blocker, undefined, undefined, agents), cause }
    }
    const job = jobOf(card)
    const park = card.needsInput
    // The run hears of an answer a moment after the card.
    if (park ? !isOwners(park) : blocker.kind === 'question') return undefined
    // The run takes every park that it doesn't know for a question.
    if (park && (park.reason === 'review' || (blocker.kind === 'question' && !isQuestion(park)))) {
      return parkedJob(job, park, notes)
    }
    return { ...fromBlocker(blocker, card, job.name, agents, job.task?.agentId), cause: causeOf(card) }
  }

  const firstTaskId = firstFinished(office)
  const cardNeed = (card: BoardCard): NeedsYouItem | undefined => {
    const { needsInput: park, landError, review, merging } = card
    const job = jobOf(card)
    if (park) return isOwners(park) ? parkedJob(job, park, notes) : undefined
    if (!job.task && myReviews && needsMyReview(card, myReviews, myReviews.people, myReviews.userId)) {
      return teammatesJob(card, agents)
    }
    if (job.task?.status !== 'done' || review?.verdict === 'running') return undefined
    if (landError) return unlandedJob(job, landError)
    return merging ? undefined : finishedJob(job, agents, job.task.id === firstTaskId)
  }

  const items: NeedsYouItem[] = []
  const listed = new Set<string>()
  const list = (item: NeedsYouItem | undefined): void => {
    if (!item || (item.cardId !== undefined && listed.has(item.cardId))) return
    items.push(item)
    if (item.cardId !== undefined) listed.add(item.cardId)
  }

  for (const blocker of blockers) list(blockerNeed(blocker))
  const open = board.filter(
    card => !card.mergedInto && (card.needsInput ?? card.waiting ?? card.column === 'review'),
  )
  for (const card of open) if (card.needsInput || card.column === 'review') list(cardNeed(card))

  const isSignedOut = blockers.some(({ kind }) => kind === 'account')
  for (const ended of taskInbox) {
    const { ok, summary, taskId, cardId, agentId } = ended
    if (ok || (isSignedOut && accountProblem(summary))) continue
    const task = findTask(tasks, taskId)
    const card = cardAt(cardId)
    const status = task?.status ?? own(office.olderTasks, taskId)?.[1]
    const isAsItEnded = cardId === undefined || (card?.column === 'todo' && card.taskId === taskId)
    // A run starts its cards again by itself, or names them as blockers. One whose hire has left needs another first.
    const isOwnersToRetry =
      !card || (!runsIt(autopilot, card) && agents.some(({ id }) => id === card.assignee))
    if (status === 'failed' && isAsItEnded && isOwnersToRetry)
      list(failedJob(ended, { card, task, name: nameIn(agents, agentId) }, notes))
  }

  // The run has nothing else left to do, and has told the owner so.
  for (const entry of autopilot.status === 'waiting' ? autopilot.plan : []) {
    const card = cardAt(entry.cardId)
    if (entry.tag === 'auto' || !inRun(entry) || card?.column !== 'todo' || card.taskId) continue
    const doer = agents.find(({ id }) => id === (card.assignee || entry.agentId))
    const isNext = depsOf(entry, card).every(id => (cardAt(id)?.column ?? 'done') === 'done')
    if (doer && isNext) list(heldJob(card, entry, doer.id))
  }

  for (const card of open) {
    const inTheWay = card.waiting?.blocked?.cardId
    if (inTheWay === undefined || listed.has(inTheWay)) continue
    // A parked card, and a failed one of the run, is listed or goes on by itself.
    const other = cardAt(inTheWay)
    if (other && (other.needsInput || (runsIt(autopilot, other) && jobOf(other).task?.status === 'failed')))
      continue
    const job = jobOf(card)
    if (job.task?.status === 'waiting') list(strandedJob(job))
  }
  return items
}

const runsIt = (run: AutopilotRun, { id }: BoardCard): boolean => {
  const entry = runLive(run) ? entriesOf(run.plan).get(id) : undefined
  return entry?.tag === 'auto' && inRun(entry)
}

/** The task of the business's first finished job, while it is the only one and the owner hasn't opened it. */
const firstFinished = ({ firstJobSeen, tasks, olderTasks = {} }: NeedsSource): string | undefined => {
  if (firstJobSeen) return undefined
  const first = tasks.find(({ status }) => status === 'done')
  if (!first || tasks.findLast(({ status }) => status === 'done') !== first) return undefined
  return Object.values(olderTasks).some(([, status]) => status === 'done') ? undefined : first.id
}

const pauseNeed = (office: NeedsSource): Items =>
  office.autoPaused
    ? [
        {
          id: 'auto-pause',
          cause: String(office.autoToday),
          kind: 'budget',
          title: 'Paused for today',
          sentence: autoPauseSentence(office.autoToday, office),
          buttons: [{ label: 'Keep going', action: { type: 'auto_continue' } }],
        },
      ]
    : []

const dayIsUsed = ({ dailyBudget = 0, spendToday, unlimitedUsage }: NeedsSource): boolean =>
  dailyBudget > 0 && spendToday >= dailyBudget && !unlimitedUsage

/** One item about money is enough, unless this one stands for jobs that are listed nowhere else. */
const dailyNeed = (office: NeedsSource, others: Items): Items => {
  const { dailyBudget = 0, board } = office
  if (!dayIsUsed(office)) return []
  const holdsJobs = board.some(({ needsInput }) => needsInput && isStopPark(needsInput))
  if (!holdsJobs && others.some(({ kind }) => kind === 'budget')) return []
  return [
    {
      id: 'daily',
      kind: 'budget',
      title: 'Spending limit',
      sentence: line(`The team reached today's limit (${dollars(dailyBudget)})`, 'Back tomorrow'),
      buttons: [{ label: 'Change the limit', open: 'settings' }],
    },
  ]
}
