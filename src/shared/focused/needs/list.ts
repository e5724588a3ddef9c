/** All that waits on the owner of a business, each thing once, the most pressing first. */
import type { AgentInfo } from '../../agents/agents'
import { SYSTEM } from '../../app/systemWords'
import type { Snapshot } from '../../channels/officeEvents'
import { waitsToPush } from '../../landing/outcome'
import { dayIsUsed } from '../../standing/cardNeeds'
import { isStopPark } from '../../tasks/budgetStops'
import type { Tasks } from '../../tasks/taskStates'
import { planSteps } from '../plan'
import { dollars } from '../plainWords'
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
  unsavedNeed,
} from './decisions'
import { line, NEED_KINDS, type NeedsYouItem } from './items'
import { jobNeeds } from './jobNeeds'

/**
 * Required of every caller of `needsYouItems`. `as const` keeps the names as literals, which
 * `NeedsSource` needs to pick the fields; a name moved here from `AT_TIMES` becomes compulsory.
 */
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
/**
 * A caller may leave these out, so whatever reads one must cope with undefined: `pushNeed` takes
 * missing worktrees as `{}`, `dailyNeed` takes a missing budget as 0, and without `autoPaused`
 * there is no pause item.
 */
const AT_TIMES = [
  'former',
  'olderTasks',
  'taskInbox',
  'firstJobSeen',
  'unsavedStarts',
  'autoPaused',
  'autoToday',
  'dailyBudget',
  'unlimitedUsage',
  'teamBudget',
  'myReviews',
  'autoStart',
  'startedHere',
  'worktrees',
] as const

/** All that the list is made from. */
export const NEEDS_FIELDS = [...ALWAYS, ...AT_TIMES] as const

export type NeedsSource = Pick<Snapshot, (typeof ALWAYS)[number]> &
  Partial<Pick<Snapshot, (typeof AT_TIMES)[number]>>

type Items = readonly NeedsYouItem[]

/** `tasks` are the office's own, for a caller that has them by id. */
export const needsYouItems = (office: NeedsSource, tasks: Tasks = office.tasks): Items => {
  // `plan` and `jobs` are worked out ahead of the list because `unlisted` needs both: a card that
  // already has a job item is dropped there, so `nobodyNeed` doesn't raise it a second time.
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
    ...nobodyNeed(unlisted, office),
    ...jobs,
    ...permissions.map(request => askNeed(request, agents)),
    ...agents.flatMap(startNeed),
    ...hiringNeeds(proposals, manager),
    ...unsavedNeed(office),
    ...pushNeed(office, manager),
    ...pauseNeed(office),
  ]
  // `dailyNeed` runs last as it looks through the items already found. The sort is stable, so
  // items of equal rank keep the order of the array above, and moving a spread there changes which
  // of them comes first.
  return [...items, ...dailyNeed(office, items)].toSorted((a, b) => rankOf(a) - rankOf(b))
}

/**
 * The lowest number comes first. A first job gets -1, ahead of index 0 whatever its kind.
 * `indexOf` would also give -1 for a kind absent from `NEED_KINDS`, so each kind needs its place
 * there.
 */
const rankOf = ({ firstJob, kind }: NeedsYouItem): number => (firstJob ? -1 : NEED_KINDS.indexOf(kind))

const pushNeed = ({ board, worktrees = {} }: NeedsSource, manager: AgentInfo | undefined): Items =>
  manager && waitsToPush(board, worktrees)
    ? [
        {
          id: 'push',
          kind: 'checkin',
          title: 'Finished work waits for your answer',
          sentence: `${manager.name}'s chat asks whether it may leave this ${SYSTEM.computer}`,
          agentId: manager.id,
          buttons: [{ label: 'Open', open: 'agent' }],
        },
      ]
    : []

/**
 * The id is the same for every pause, so `cause` is what tells one value of `autoToday` from
 * another.
 */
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

/** One item about money is enough, unless this one stands for jobs that are listed nowhere else. */
const dailyNeed = (office: NeedsSource, others: Items): Items => {
  // With an `auto-pause` item in `others` and no card parked by a budget stop, the daily item is
  // left out; one such card on the board is enough to show both.
  const { dailyBudget = 0, board } = office
  if (!dayIsUsed(office)) return []
  const holdsJobs = board.some(({ needsInput }) => isStopPark(needsInput))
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
