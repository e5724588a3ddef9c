/** What the manager has put to the owner: the plan that Go starts, and the people it would hire. */
import { isTeammatesToDo, isTheirHires, type KnownAgents, knownAgents } from '../agents/hires'
import type { Proposal, ProposedHire } from '../agents/proposals'
import { suggestedHire } from '../agents/roleOf'
import { sum } from '../basics/lists'
import { asSentence } from '../basics/words'
import { type BoardCard, byPlace } from '../board/board'
import { cardsById } from '../board/cardIndex'
import { isPerson } from '../board/people'
import type { OfficeAction } from '../channels/actions'
import type { Snapshot } from '../channels/officeEvents'
import type { AutopilotRun, CheckpointMode, PlanEntry } from '../planning/autopilot'
import { planEstimate } from '../planning/estimates'
import { goesOnByItself, isHeldBack, runLive } from '../planning/run/runRules'
import { stillToRun } from '../planning/run/selection'
import { skippedByPerson, wasOmitted } from '../planning/run/skipped'
import { type Sprint, startsItsCards } from '../planning/sprints'
import { planForYou } from '../standing/projectNeeds'
import type { Task } from '../tasks/tasks'
import { plainWords } from './plainWords'

type PlanStep = {
  /** A draft's task, else the card. */
  readonly id: string
  readonly title: string
  readonly agentId: string | undefined
  readonly usd: number | undefined
  readonly minutes: number | undefined
}

export type Plan = PlanOrigin & {
  readonly usd: number
  readonly minutes: number
  /** How many steps have no estimate in dollars. */
  readonly missing: number
}

type PlanOrigin = { readonly steps: readonly PlanStep[] } & (
  | { readonly source: 'autopilot' | 'drafts' | 'none'; readonly sprintId?: undefined }
  /** `stalled` when it had its Go already, and nothing starts what is left of it. */
  | { readonly source: 'goal'; readonly sprintId: string; readonly stalled: boolean }
)

export type PlanSource = Pick<Snapshot, 'board' | 'tasks' | 'sprints' | 'autopilot'> &
  Partial<Pick<Snapshot, 'agents' | 'former' | 'autoStart' | 'myReviews' | 'startedHere'>>

/** What each further step adds to the longest. */
const FURTHER_MINUTES = 10

/** How long steps take that run side by side; 0 when none has an estimate. */
export const sideBySideMinutes = (steps: readonly { readonly minutes?: number | undefined }[]): number => {
  const times = steps.flatMap(({ minutes }) => minutes || [])
  return times.length ? Math.max(...times) + (times.length - 1) * FURTHER_MINUTES : 0
}

export const planSteps = (office: PlanSource): Plan => {
  const plan = planOrigin(office)
  const { source, steps } = plan
  const { autopilot, board } = office
  return {
    ...plan,
    usd:
      (source === 'autopilot' && planEstimate(stillToRun(autopilot, board)).usd) ||
      sum(steps.map(({ usd = 0 }) => usd)),
    minutes: sideBySideMinutes(steps),
    missing: steps.filter(({ usd }) => usd === undefined).length,
  }
}

const planOrigin = (office: PlanSource): PlanOrigin => {
  const { board, tasks, sprints, autopilot } = office
  const planned = planForYou(autopilot, board)
  // A run whose cards are all gone must not hide what else waits for Go.
  if (planned.length) {
    const steps = planned.map(({ card, entry }) => stepOf(card, entry.agentId ?? card.assignee))
    return { source: 'autopilot', steps }
  }
  const drafts = tasks
    .filter(({ status }) => status === 'proposed')
    .map(task => ({ ...stepOf(cardsById(board).named(task.id) ?? task, task.agentId), id: task.id }))
  if (drafts.length) return { source: 'drafts', steps: drafts }

  const goals = sprints
    .filter(sprint => isToApprove(sprint, office) || isUpToSprint(sprint, office))
    .toSorted((a, b) => b.createdAt - a.createdAt)
  for (const sprint of goals) {
    const cards = awaitingGo(sprint, office)
    if (!cards.length) continue
    const steps = cards.map(card => stepOf(card, isPerson(card.assignee) ? undefined : card.assignee))
    return { source: 'goal', sprintId: sprint.id, stalled: sprint.status === 'active', steps }
  }
  return { source: 'none', steps: [] }
}

/**
 * A goal stands as the jobs that were planned for it: it may be over before anybody closes it, and it hasn't begun while
 * they wait for Go. Nothing can be said of one that nobody started and that has no such job.
 */
export const goalStatus = (
  sprint: Sprint,
  cards: readonly BoardCard[],
  office: PlanSource,
): Sprint['status'] | undefined => {
  if (sprint.status === 'planning') return awaitingGo(sprint, office).length ? 'planning' : undefined
  if (sprint.status === 'closed' || !cards.length) return sprint.status
  const left = cards.filter(card => card.column !== 'done' && !skippedByPerson(card))
  if (!left.length) return 'closed'
  // Its own plan may stand behind another one.
  const steps = new Set([...planSteps(office).steps, ...awaitingGo(sprint, office)].map(({ id }) => id))
  return left.every(({ id }) => steps.has(id)) ? 'planning' : 'active'
}

/** The cards of a goal that its next Go takes, in their order. */
const awaitingGo = (sprint: Sprint, office: PlanSource): readonly BoardCard[] => {
  const { board, autopilot } = office
  const stalled = isUpToSprint(sprint, office)
  if (!stalled && !isToApprove(sprint, office)) return []
  const known = knownAgents(office)
  const needsGo = (card: BoardCard): boolean =>
    (!stalled && card.column === 'todo') ||
    (isHeldBack(card, autopilot) && !isTheirHires(card, known)) ||
    (wasNeverBegun(card, known) && !startsItsCards(sprint, office)) ||
    (wasOmitted(card) && !isTheirHires(card, known) && !isTeammatesToDo(card, known))
  const cards = board.filter(card => card.sprintId === sprint.id && !card.mergedInto)
  if (!cards.some(needsGo)) return []
  // What people do themselves needs no Go, but has its turn among the steps.
  const isPersons = (card: BoardCard): boolean =>
    card.column === 'todo' && isPerson(card.assignee) && !isTeammatesToDo(card, known)
  return cards.filter(card => needsGo(card) || isPersons(card)).toSorted(byPlace)
}

/** Whether a goal waits for its first Go from the person at this computer. A teammate's manager asks the teammate. */
const isToApprove = ({ status, plannedBy }: Sprint, { myReviews }: PlanSource): boolean => {
  const me = myReviews?.userId
  return status === 'planning' && (me === undefined || plannedBy === undefined || plannedBy === me)
}

/** Whether Go was said to the plan already: it is being made, or made and about to start. */
export const isAboutToRun = ({ status, runWhenPlanned }: AutopilotRun): boolean =>
  runWhenPlanned === true && (status === 'planning' || status === 'awaiting')

/**
 * Whether a started goal has no run: that couldn't be planned, say, or has ended. Its sprint may start what is left. In a
 * shared business, the computer that started it knows.
 */
const isUpToSprint = (
  { id, status }: Sprint,
  { autopilot: run, myReviews, startedHere }: PlanSource,
): boolean =>
  status === 'active' &&
  (run.status === 'idle' || run.status === 'finished') &&
  (!myReviews?.userId || startedHere?.includes(id) === true)

/** Whether jobs that Go was said to start by themselves yet, so that the owner may want to stop the rest. */
export const planGoesOn = (office: PlanSource): boolean => {
  const { autopilot: run, board, sprints, tasks } = office
  if (tasks.some(isAheadInWeek) || isAboutToRun(run)) return true
  if (runLive(run)) {
    const isAhead = ({ cardId, skipped }: PlanEntry): boolean => {
      const card = cardsById(board).get(cardId)
      return !skipped && card?.column === 'todo' && !isPerson(card.assignee)
    }
    return goesOnByItself(run) && (run.updating === true || run.plan.some(isAhead))
  }
  const going = new Set<string | undefined>(
    sprints.flatMap(sprint =>
      isUpToSprint(sprint, office) && startsItsCards(sprint, office) ? sprint.id : [],
    ),
  )
  const known = knownAgents(office)
  const isAhead = (card: BoardCard): boolean =>
    going.has(card.sprintId) && wasNeverBegun(card, known) && !isHeldBack(card, run)
  return going.size > 0 && board.some(isAhead)
}

/** Whether a job of the week's plan has its Start, and only waits for its turn. */
export const isAheadInWeek = ({ status, startedBy, turnsUsed, paused }: Task): boolean =>
  status === 'queued' && startedBy === 'plan' && turnsUsed === undefined && !paused

/** Whether a job of a started goal was never begun, and nothing else says why. A teammate's hire begins only there. */
const wasNeverBegun = (card: BoardCard, known: KnownAgents): boolean => {
  const { column, taskId, blocked, needsInput, assignee } = card
  const isStill = column === 'todo' && !taskId && !blocked && !needsInput
  return isStill && !isPerson(assignee) && !isTheirHires(card, known)
}

const stepOf = (
  { id, title, estimate }: Pick<BoardCard, 'id' | 'title' | 'estimate'>,
  agentId: string | undefined,
): PlanStep => ({ id, title, agentId, usd: estimate?.usd, minutes: estimate?.minutes })

/**
 * What Go sends, in this order: only a run that exists can be told where to stop, and keeps the sprint from starting its
 * cards outside the cap.
 */
export const goActions = (office: PlanSource, mode: CheckpointMode = 'none'): readonly OfficeAction[] => {
  const plan = planOrigin(office)
  const checkpoints: OfficeAction = { type: 'autopilot_checkpoints', mode }
  if (plan.source === 'autopilot') return [checkpoints, { type: 'autopilot_run' }]
  if (plan.source === 'goal') {
    const steps = plan.steps.map(({ id }) => id)
    return [
      { type: 'autopilot_start', run: true, steps },
      checkpoints,
      { type: 'sprint_start', id: plan.sprintId },
    ]
  }
  return plan.steps.map(({ id }) => ({ type: 'task_decision', taskId: id, approve: true }))
}

type TeamSuggestion = {
  readonly proposalId: string
  readonly member: ProposedHire
  readonly why: string
  /** Both answer for this hire alone. */
  readonly add: OfficeAction
  readonly decline: OfficeAction
  /** Whom the proposal holds beside them. They come next. */
  readonly others: readonly ProposedHire[]
}

/** The first hire of each open proposal, newest first. The team of a kickoff belongs to its plan. */
export const suggestedSpecialists = (proposals: readonly Proposal[]): readonly TeamSuggestion[] =>
  proposals
    .filter(
      ({ status, plan, kind }) =>
        status === 'proposed' && !plan && (kind === 'roster' || kind === 'specialist'),
    )
    .toSorted((a, b) => b.createdAt - a.createdAt)
    .flatMap(({ id: proposalId, kind, agent, members, reasoning }): TeamSuggestion[] => {
      const [member, ...others] = kind === 'roster' ? members : [agent]
      if (!member) return []
      const decision = { type: 'proposal_decision', proposalId, member: member.name } as const
      // Beside their name a short role shows already.
      const role = suggestedHire(member).includes(member.role.trim()) ? '' : member.role
      return [
        {
          proposalId,
          member,
          why: asSentence(plainWords((member.why || reasoning || role).trim())),
          add: { ...decision, approve: true },
          decline: { ...decision, approve: false },
          others,
        },
      ]
    })
