/** What the jobs on the board ask of the owner. Each job is listed once, with the first reason that it has. */
import { own } from '../../basics/shapes'
import { type BoardCard, isQuestion } from '../../board/board'
import { cardsById } from '../../board/cardIndex'
import { isPerson } from '../../board/people'
import type { Blocker, PlanEntry } from '../../planning/autopilot'
import { entriesOf, runLive } from '../../planning/run/runRules'
import { runBlockers } from '../../planning/runWords'
import { type CardNeed, hasFailed, isNews, needOfCard } from '../../standing/cardNeeds'
import type { InboxItem } from '../../tasks/tasks'
import { findTask, type Tasks } from '../../tasks/taskStates'
import { nameIn } from '../plainWords'
import { fromBlocker } from './blockers'
import type { NeedsYouItem } from './items'
import {
  causeOf,
  failedJob,
  finishedJob,
  heldJob,
  type Job,
  parkedJob,
  personsJob,
  strandedJob,
  teammatesJob,
  unlandedJob,
} from './jobs'
import type { NeedsSource } from './list'

/** An office's jobs, with what the rules here look up. */
type Jobs = {
  readonly office: NeedsSource
  readonly tasks: Tasks
  /** The run's. */
  readonly blockers: readonly Blocker[]
  readonly firstTaskId: string | undefined
  readonly cardAt: (id: string | undefined) => BoardCard | undefined
  readonly jobOf: (card: BoardCard) => Job
  readonly needOf: (card: BoardCard) => CardNeed | undefined
}

type Need = NeedsYouItem | undefined

/** The run's blockers, then what the board's cards ask, then failures, and last what waits for those in vain. */
export const jobNeeds = (office: NeedsSource, tasks: Tasks): readonly NeedsYouItem[] => {
  const { board, autopilot, taskInbox = [] } = office
  const jobs = jobsOf(office, tasks)
  const items: NeedsYouItem[] = []
  const listed = new Set<string>()
  const list = (item: Need): void => {
    if (!item || (item.cardId !== undefined && listed.has(item.cardId))) return
    items.push(item)
    if (item.cardId !== undefined) listed.add(item.cardId)
  }

  for (const blocker of jobs.blockers) list(blockerNeed(jobs, blocker))
  const open = board.filter(
    card => !card.mergedInto && (card.needsInput ?? card.waiting ?? card.column === 'review'),
  )
  for (const card of open) if (card.needsInput || card.column === 'review') list(cardNeed(jobs, card))
  for (const ended of taskInbox) list(failureNeed(jobs, ended))
  const planned = entriesOf(runLive(autopilot) ? autopilot.plan : [])
  for (const card of board) {
    const entry = planned.get(card.id)
    if (entry || isPerson(card.assignee)) list(planNeed(jobs, card, entry))
  }
  for (const card of open) if (jobs.needOf(card)?.kind === 'stranded') list(strandedJob(jobs.jobOf(card)))
  return items
}

const jobsOf = (office: NeedsSource, tasks: Tasks): Jobs => {
  const { agents, board, autopilot } = office
  const blockers = runBlockers(autopilot)
  return {
    office,
    tasks,
    blockers,
    firstTaskId: firstFinished(office),
    cardAt: id => (id === undefined ? undefined : cardsById(board).get(id)),
    jobOf: card => {
      const task = findTask(tasks, card.taskId)
      const name = nameIn(agents, task?.agentId)
      // An answer goes to whoever asked; what begins anew is for whoever has the card now.
      const doer = task?.status === 'input' ? name : nameIn(agents, card.assignee)
      return { card, task, name, doer }
    },
    needOf: card => needOfCard(card, { ...office, tasks }),
  }
}

const blockerNeed = ({ office, cardAt, jobOf, needOf }: Jobs, blocker: Blocker): Need => {
  const { agents, autopilot, notes } = office
  // Its proposal is an item of its own.
  if (blocker.kind === 'replan') return undefined
  const card = cardAt(blocker.cardId)
  if (!card) {
    const cause = String(blocker.kind === 'account' ? autopilot.account?.at : autopilot.budgetUsd)
    return { ...fromBlocker(blocker, undefined, undefined, agents), cause }
  }
  const job = jobOf(card)
  const park = card.needsInput
  if (needOf(card)?.kind !== 'blocker') return undefined
  // The run takes every park that it doesn't know for a question.
  if (park && (park.reason === 'review' || (blocker.kind === 'question' && !isQuestion(park)))) {
    return parkedJob(job, park, notes)
  }
  return { ...fromBlocker(blocker, card, job.name, agents, job.task?.agentId), cause: causeOf(card) }
}

const cardNeed = ({ office, firstTaskId, jobOf, needOf }: Jobs, card: BoardCard): Need => {
  const { agents, notes } = office
  const need = needOf(card)
  const job = jobOf(card)
  if (need?.kind === 'park') return parkedJob(job, need.park, notes)
  if (need?.kind === 'merge') return unlandedJob(job, need.error)
  if (need?.kind !== 'review') return undefined
  return job.task ? finishedJob(job, agents, job.task.id === firstTaskId) : teammatesJob(card, agents)
}

const failureNeed = ({ office, tasks, cardAt }: Jobs, ended: InboxItem): Need => {
  const { agents, autopilot, notes, olderTasks } = office
  const { ok, taskId, cardId, agentId } = ended
  const task = findTask(tasks, taskId)
  const card = cardAt(cardId)
  const hasFailedAlone = (): boolean =>
    !ok && (task?.status ?? own(olderTasks, taskId)?.[1]) === 'failed' && isNews(ended, autopilot)
  const isOwners =
    cardId === undefined
      ? hasFailedAlone()
      : card?.taskId === taskId &&
        hasFailed(card, { ...office, tasks }) &&
        // One whose hire has left needs another first.
        agents.some(({ id }) => id === card.assignee)
  if (!isOwners) return undefined
  const doer = nameIn(agents, card?.assignee)
  return failedJob(ended, { card, task, name: nameIn(agents, agentId), doer }, notes)
}

/** A card that the owner does themselves, or starts once they have seen to what it needs. */
const planNeed = ({ office, needOf }: Jobs, card: BoardCard, entry: PlanEntry | undefined): Need => {
  if (needOf(card)?.kind !== 'plan') return undefined
  if (isPerson(card.assignee)) return personsJob(card, entry !== undefined)
  const doer = office.agents.find(({ id }) => id === (card.assignee || entry?.agentId))
  return doer && entry && heldJob(card, entry, doer.id)
}

/** The task of the business's first finished job, while it is the only one and the owner hasn't opened it. */
const firstFinished = ({ firstJobSeen, tasks, olderTasks = {} }: NeedsSource): string | undefined => {
  if (firstJobSeen) return undefined
  const first = tasks.find(({ status }) => status === 'done')
  if (!first || tasks.findLast(({ status }) => status === 'done') !== first) return undefined
  return Object.values(olderTasks).some(([, status]) => status === 'done') ? undefined : first.id
}
