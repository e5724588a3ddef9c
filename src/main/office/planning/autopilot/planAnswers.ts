/** The planner's answer becomes the run's draft, or joins the plan that is there. */
import type { Difficulty } from '../../../../shared/accounts/ladder'
import { dollars } from '../../../../shared/basics/dollars'
import { unique } from '../../../../shared/basics/lists'
import { newId } from '../../../../shared/basics/newId'
import { withFields } from '../../../../shared/basics/withFields'
import { plural } from '../../../../shared/basics/words'
import { isUnstartedColumn, spentOn } from '../../../../shared/board/board'
import { isPerson } from '../../../../shared/board/people'
import { onlyFolders } from '../../../../shared/board/touches'
import type { AutopilotRun, PlanEntry, PlanMerge, RunPhase } from '../../../../shared/planning/autopilot'
import { findBundles } from '../../../../shared/planning/bundles'
import { planEstimate } from '../../../../shared/planning/estimates'
import { codeDuplicates, mergeSuggestions } from '../../../../shared/planning/merges'
import { NOTICES } from '../../../../shared/planning/notices'
import { depsOf, entriesOf, runLive, sprintEstimate } from '../../../../shared/planning/run/runRules'
import { type Choice, recomputeExclusions, select } from '../../../../shared/planning/run/selection'
import { setAsideByRun } from '../../../../shared/planning/run/skipped'
import { findLoop } from '../../../../shared/planning/waitLoops'
import { isUnderWay } from '../../../../shared/tasks/taskStates'
import { appView } from '../../../basics/appView'
import { refusal, type ToolReply } from '../../../tools/toolReply'
import type { Office } from '../../office'
import type { Planning } from './planning'
import { NO_AGENT, PERSONS } from './runRecord'

export type PlanAnswer = {
  readonly phases: readonly AnsweredPhase[]
  readonly duplicates?: readonly { readonly keep: string; readonly drop: string; readonly reason: string }[]
}

type AnsweredPhase = {
  /** A phase of the run that these cards join. */
  readonly phaseId?: string
  readonly goal: string
  readonly budgetUsd: number
  readonly cards: readonly AnsweredCard[]
}

type AnsweredCard = Pick<PlanEntry, 'cardId' | 'tag' | 'need' | 'reason' | 'after' | 'estimateUsd'> & {
  readonly agent?: string
  readonly difficulty?: Difficulty
  readonly files?: readonly string[]
}

export const planAnswersMethods = {
  /** Takes a planner's plan, unless it has to try again. */
  takePlan(this: Office, planning: Planning | undefined, answer: PlanAnswer): ToolReply {
    if (!planning || planning !== this.planner || planning.kind === 'recheck') {
      return refusal('No Autopilot run is being planned. The user starts one from the board.')
    }
    const problem = planProblem(this, answer)
    if (problem) return refusal(problem)
    planning.answered = true
    this.planner = undefined

    const phases = answer.phases.map(phase => ({ ...phase, id: phase.phaseId || newId() }))
    const entries = phases.flatMap(({ id, cards }) => cards.map(card => entryFor(this, card, id)))
    for (const card of phases.flatMap(({ cards }) => cards)) noteOnCard(this, card)
    const isLive = runLive(this.state.autopilot)
    const { runWhenPlanned } = this.state.autopilot
    const added = isLive
      ? this.adoptEntries(
          entries.map(entry => (runWhenPlanned ? { ...entry, ...withGo(this, entry) } : entry)),
        )
      : entries
    const run = withPhases(this.state.autopilot, phases, added)
    this.saveRun({
      ...run,
      ...(!isLive && { status: 'awaiting', merges: mergesFor(this, run, answer) }),
      estimateUsd: planEstimate(run).usd,
      plannedCardIds: run.plan.map(({ cardId }) => cardId),
      updating: false,
      parallel: this.parallelNow(),
    })
    this.reselect()
    if (isLive) this.followCap()
    this.refreshNewCards()
    if (!isLive) this.soon(() => this.planSplits())
    this.announcePlan(planning.kind)
    const { goesOn } = planning
    if (goesOn) this.soon(() => this.updateAutopilot(goesOn.steps))

    const auto = entries.filter(({ tag }) => tag === 'auto').length
    return {
      text: `Planned ${plural(entries.length)} (${auto} auto, ${entries.length - auto} need the user) in ${plural(phases.length, 'phase')}. The user edits the plan and starts it from the Autopilot tab; don't start the work.`,
    }
  },

  /** Tells the person of a new plan, or starts it where they asked for that. */
  announcePlan(this: Office, kind: 'plan' | 'update'): void {
    const { sprints = [], plan, estimateUsd = 0, runWhenPlanned } = this.state.autopilot
    const size = `${plural(sprints.length, 'phase')}, ${plan.length} cards`
    const figures = `${size}, ~${dollars(estimateUsd)}.`
    this.step(kind, 'plan', 'done', size)
    if (kind === 'plan' && runWhenPlanned) {
      this.tellTechnical(`Autopilot plan made: ${figures}`)
      this.changeEntries(entry => withGo(this, entry))
      return this.runAutopilot()
    }
    const news = `Autopilot plan ${kind === 'update' ? 'updated' : 'ready'}`
    this.tellTechnical(`${news}: ${figures}${runWhenPlanned ? '' : ' Review it in the Autopilot tab.'}`)
    const { planned, replanned } = NOTICES[appView()]
    if (!runWhenPlanned) this.callPerson(kind === 'update' ? replanned : planned, `autopilot:${Date.now()}`)
    this.soon(() => this.pumpAutopilot())
  },

  /** Ticks or unticks a phase or a card of the draft. */
  selectInDraft(this: Office, choice: Choice): void {
    const { autopilot: run } = this.state
    const changed = run.status === 'awaiting' ? select(run, choice) : undefined
    if (!changed) return
    this.state.autopilot = changed
    this.reselect()
  },

  /** Works out what follows from the choice of cards: those that won't run, the cap, and a draft's bundles and cost. */
  reselect(this: Office): void {
    const run = this.withExclusions(this.state.autopilot)
    this.saveRun(run.status === 'awaiting' ? this.withBundles(run) : run)
  },

  withExclusions(this: Office, run: AutopilotRun, { keepCap = false } = {}): AutopilotRun {
    return recomputeExclusions(run, { done: this.doneInRun(), titleOf: id => this.titleOf(id), keepCap })
  },

  withBundles(this: Office, run: AutopilotRun): AutopilotRun {
    const bundled = { ...run, bundles: findBundles(run, this.board.list) }
    return { ...bundled, estimateUsd: planEstimate(bundled).usd }
  },

  /** Readies cards for a run that takes them. Gives their entries, from whose `startUsd` the run's cost counts. */
  adoptEntries(this: Office, entries: readonly PlanEntry[]): readonly PlanEntry[] {
    this.releaseCards(entries.flatMap(({ cardId, skipped }) => (skipped ? [] : cardId)))
    return entries.map(entry => {
      const found = this.board.get(entry.cardId)
      // The person may have started it by hand since it was planned, and stopped it again.
      if (found && !entry.skipped && isUnstartedColumn(found.column)) this.readyAnew(found)
      const card = this.board.get(entry.cardId)
      if (!card) return entry
      if (!entry.skipped) {
        const blockedBy = unique([...(card.blockedBy ?? []), ...(entry.after ?? [])])
        // One that was started while it was planned stays with the agent who is at it.
        const isStarted = card.column === 'doing' && isUnderWay(this.taskById(card.taskId))
        this.applyDraft(card)
        this.saveCard(
          {
            id: card.id,
            ...(card.column === 'backlog' && { column: 'todo', order: this.nextOrder() }),
            ...(entry.agentId && !isStarted && { assignee: entry.agentId }),
            ...(blockedBy.length > 0 && { blockedBy }),
            ...(setAsideByRun(card) && { blocked: undefined }),
          },
          this.leadId,
        )
      }
      return { startUsd: spentOn(card), ...entry }
    })
  },
}

/** What the person's Go changes on an entry: it starts without them, unless a person does it. */
const withGo = (
  { board }: Office,
  { cardId, tag, reason, need }: PlanEntry,
): Partial<PlanEntry> | undefined =>
  tag === 'auto' || isPerson(board.get(cardId)?.assignee)
    ? undefined
    : { tag: 'auto', reason: reason ?? need }

/** Why an answer can't be taken. */
const planProblem = (office: Office, { phases }: PlanAnswer): string | undefined => {
  const { plan, sprints = [], updating } = office.state.autopilot
  const cards = phases.flatMap(phase => phase.cards)
  const ids = cards.map(({ cardId }) => cardId)
  const unknown = unique(ids.filter(id => !office.board.get(id)))
  if (unknown.length) return `No card with id ${unknown.join(', ')}. Use the ids from the request.`
  const twice = unique(ids.filter((id, at) => entriesOf(plan).has(id) || ids.indexOf(id) < at))
  if (twice.length) {
    return `Card ${twice.join(', ')} is in the plan already.${updating ? ' Return only the new cards.' : ''}`
  }
  const noPhases = phases.flatMap(({ phaseId }) =>
    phaseId && !sprints.some(({ id }) => id === phaseId) ? phaseId : [],
  )
  if (noPhases.length) return `No phase ${noPhases.join(', ')}.`

  const links = new Map([...plan, ...cards].map(each => [each.cardId, each]))
  const loop = findLoop(ids, id =>
    office.unfinished(depsOf(links.get(id), office.board.get(id))).filter(other => other !== id),
  )
  if (!loop) return undefined
  const named = loop.map(id => `${id} “${office.titleOf(id)}”`).join(', ')
  return `These cards would wait on each other for ever: ${named}. Take one of the links out of \`after\`, or leave one of the cards out.`
}

const entryFor = (office: Office, answered: AnsweredCard, sprintId: string): PlanEntry => {
  const { cardId, estimateUsd, after = [] } = answered
  const { assignee = '', column } = office.board.get(cardId) ?? {}
  const { include = [], status } = office.state.autopilot
  const isPutOff = column === 'backlog' && !include.includes(cardId) && !runLive({ status })
  const named = answered.agent?.trim().toLowerCase()
  // What a person does themselves stays theirs, whoever the planner names.
  const agentId = isPerson(assignee)
    ? undefined
    : (office.workers().find(id => id === named || office.nameOf(id).toLowerCase() === named) ??
      (office.agents.has(assignee) ? assignee : undefined))
  const isAuto = answered.tag === 'auto' && agentId !== undefined
  const nobody = isPerson(assignee) ? PERSONS : NO_AGENT
  return withFields<PlanEntry>(
    { cardId, sprintId, tag: isAuto ? 'auto' : 'needs-you' },
    {
      need: isAuto ? undefined : (answered.need ?? (agentId ? undefined : 'manual')),
      reason: answered.reason || (agentId ? undefined : nobody),
      agentId,
      estimateUsd,
      after: unique(after.filter(id => id !== cardId && office.board.get(id))),
      selected: isPutOff ? false : undefined,
    },
  )
}

/** Keeps on a card what the planner found out about it. */
const noteOnCard = (office: Office, { cardId: id, difficulty, files }: AnsweredCard): void => {
  const { files: own = [] } = office.board.get(id) ?? {}
  const takesFiles = files?.length && (!own.length || onlyFolders(own))
  if (!difficulty && !takesFiles) return
  office.saveCard({ id, ...(difficulty && { difficulty }), ...(takesFiles && { files }) })
}

/** A run with more cards, each behind those that its phase has already. */
const withPhases = (
  run: AutopilotRun,
  answered: readonly (AnsweredPhase & { readonly id: string })[],
  entries: readonly PlanEntry[],
): AutopilotRun => {
  const phases = new Map(run.sprints?.map(phase => [phase.id, phase]))
  for (const { id, goal, budgetUsd, cards } of answered) {
    const phase: RunPhase = phases.get(id) ?? { id, goal, estimateUsd: 0, selected: true, cardIds: [] }
    const cardIds = [...phase.cardIds, ...cards.map(({ cardId }) => cardId)]
    phases.set(
      id,
      withFields(phase, { cardIds, budgetUsd: (phase.budgetUsd ?? 0) + budgetUsd, viewed: undefined }),
    )
  }
  const order = [...phases.keys()]
  const plan = [...run.plan, ...entries].toSorted(
    (a, b) => order.indexOf(a.sprintId) - order.indexOf(b.sprintId),
  )
  const sprints = [...phases.values()].map(phase => ({
    ...phase,
    estimateUsd: sprintEstimate({ plan }, phase.id),
  }))
  return { ...run, plan, sprints }
}

const mergesFor = (
  office: Office,
  { plan, merges = [] }: AutopilotRun,
  { duplicates = [] }: PlanAnswer,
): readonly PlanMerge[] =>
  mergeSuggestions(
    [
      ...merges,
      ...duplicates.map(({ keep, drop, reason }): PlanMerge => ({
        keepId: keep,
        dropId: drop,
        reason,
        by: 'planner',
      })),
      ...codeDuplicates(plan, office.board.list),
    ],
    new Set(entriesOf(plan).keys()),
  )
