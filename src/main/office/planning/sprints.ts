/** A sprint from its start to its retro: its budget, its burndown, and what the stand-up says of it. */
import { dollars } from '../../../shared/basics/dollars'
import { DAY } from '../../../shared/basics/durations'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { withFields } from '../../../shared/basics/withFields'
import { type BoardCard, type CardInput, wasReplaced } from '../../../shared/board/board'
import { wasCancelled } from '../../../shared/board/doneNotes'
import { isPerson, personName } from '../../../shared/board/people'
import { type Limits, whyNeedsYou } from '../../../shared/standing/cardNeeds'
import type { StandupProject } from '../../../shared/channels/board'
import { NOTICES } from '../../../shared/planning/notices'
import { retroPrompt, sprintStartedLine } from '../../../shared/planning/sprintPrompts'
import { type AgentEdit, cardsLeft, type Sprint, sprintSpend } from '../../../shared/planning/sprints'
import { readAgentFiles, updateAgentFile } from '../../agents/agentFiles'
import { appView } from '../../basics/appView'
import type { Office } from '../office'

const USUAL_DAYS = 7
const MOST_POINTS = 400
/** Changes of spend within this time are one point of the burndown. */
const POINT_MS = 300_000
const BUDGET_OPENING = "The sprint's "

export const sprintsMethods = {
  sprintById(this: Office, sprintId: string | undefined): Sprint | undefined {
    return this.sprints.find(({ id }) => id === sprintId)
  },

  /** Changes a sprint, and gives it as it is then. `saveSprints` follows. */
  changeSprint(this: Office, sprint: Sprint, patch: Partial<Sprint>): Sprint {
    const changed = withFields(sprint, patch)
    this.sprints = this.sprints.map(other => (other.id === sprint.id ? changed : other))
    return changed
  },

  spentInSprint(this: Office, sprint: Sprint): number {
    return sprintSpend(sprint, this.board.inSprint(sprint.id))
  },

  /** What further cards may spend of a sprint's budget, after what the turns under way have used already. */
  leftInSprint(this: Office, sprint: Sprint): number {
    if (!sprint.budgetUsd) return Infinity
    const isOwn = (cardId: string): boolean => this.board.get(cardId)?.sprintId === sprint.id
    return sprint.budgetUsd - this.spentInSprint(sprint) - this.spendingOn(isOwn)
  },

  /** Takes the person's change of a sprint. A budget that is raised far enough ends its pause, and its cards go on. */
  saveSprint(this: Office, patch: Partial<Sprint> & Pick<Sprint, 'id'>): void {
    const found = this.sprintById(patch.id)
    if (!found) return
    const { startsAt, paused, budgetUsd = 0, warned = [] } = withFields(found, patch)
    const spent = this.spentInSprint(found)
    const stillHolds = (percent: number): boolean => percent < 100 && spent >= (budgetUsd * percent) / 100
    const sprint = this.changeSprint(found, {
      ...patch,
      ...(startsAt && patch.days && { endsAt: startsAt + patch.days * DAY }),
      ...(paused &&
        (!budgetUsd || spent < budgetUsd) && { paused: undefined, warned: warned.filter(stillHolds) }),
    })
    this.sampleBurndown(sprint)
    this.saveSprints()
    this.pumpSprints()
  },

  startSprint(this: Office, sprintId: string): void {
    const sprint = this.sprintById(sprintId)
    if (sprint?.status !== 'planning') return
    const { goal, days } = sprint
    const cards = this.board.inSprint(sprintId)
    for (const card of cards) this.allowUndone(card)
    this.releaseCards(cards.map(({ id }) => id))
    const startsAt = Date.now()
    const endsAt = startsAt + (days || USUAL_DAYS) * DAY
    this.sampleBurndown(this.changeSprint(sprint, { status: 'active', startsAt, endsAt }), true)
    const open = this.sprints.flatMap(({ id, status }) => (status === 'active' ? id : []))
    this.state.startedSprints = [...this.state.startedSprints.filter(id => open.includes(id)), sprintId]
    this.state.spare = this.seenAtStart()
    this.saveSprints()
    this.persist()
    const byItself = this.sprintAutoRuns() && (this.isShared() ? 'only here' : true)
    this.tell(sprintStartedLine(appView(), goal, byItself, this.settings.maxParallel))
    this.note(this.leadId, `The user started the sprint "${goal}".`)
    this.pumpSprints()
  },

  /** Closes a sprint and has the lead write its retro. Its cards stay as they are. */
  closeSprint(this: Office, sprintId: string): void {
    const sprint = this.sprintById(sprintId)
    if (!sprint || sprint.status === 'closed') return
    const at = Date.now()
    const retro = { status: 'running', summary: '', wentWell: [], wentBadly: [], agentEdits: [], at } as const
    this.sampleBurndown(this.changeSprint(sprint, { status: 'closed', closedAt: at, retro }), true)
    this.state.closedSprints.set(sprintId, at)
    this.saveSprints()
    this.persist()
    const prompt = retroPrompt(sprint, this.board.list, this.state.tasks, readAgentFiles(this.folder))
    this.addMessage(this.leadId, {
      kind: 'user',
      text: `Close the sprint "${sprint.goal}" and run its retro.`,
    })
    const lead = this.mustGet(this.leadId)
    this.enqueueAndHear(lead, { prompt, source: 'user', purpose: 'plan' }, () =>
      // Or the next sprint's retro would be taken for this one's.
      this.endUnwrittenRetros(sprintId),
    )
  },

  /**
   * The lead has nothing more to do, or its turn for the `only` sprint is over: a retro that it didn't write isn't coming.
   */
  endUnwrittenRetros(this: Office, only?: string): void {
    const unwritten = this.sprints.filter(
      ({ id, retro }) =>
        retro?.status === 'running' && this.state.closedSprints.has(id) && (only ?? id) === id,
    )
    for (const sprint of unwritten) this.changeSprint(sprint, { retro: undefined })
    if (unwritten.length) this.saveSprints()
  },

  /** Takes the person's word on new instructions that a retro proposes for an agent. */
  decideRetro(this: Office, sprintId: string, agentId: string, accept: boolean): void {
    const sprint = this.sprintById(sprintId)
    const edit = sprint?.retro?.agentEdits.find(each => each.agentId === agentId)
    if (!sprint?.retro || !edit || edit.decision || (accept && !this.applyRetroEdit(edit))) return
    const decided: AgentEdit = { ...edit, decision: accept ? 'accepted' : 'declined' }
    const agentEdits = sprint.retro.agentEdits.map(each => (each === edit ? decided : each))
    this.changeSprint(sprint, { retro: { ...sprint.retro, agentEdits } })
    this.saveSprints()
  },

  /** Gives whether the edit was written. It isn't where that would wipe what someone wrote since. */
  applyRetroEdit(this: Office, { agentId, oldInstructions, newInstructions }: AgentEdit): boolean {
    const file = readAgentFiles(this.folder).find(({ id }) => id === agentId)
    if (!file) return false
    if (file.instructions.trim() !== oldInstructions.trim()) {
      this.tell(
        `Didn't apply the retro edit: ${file.name}'s instructions have changed since it was written.`,
        'error',
      )
      return false
    }
    updateAgentFile(file.path, { instructions: newInstructions })
    this.takeInChoice()
    this.note(this.leadId, `The user accepted your retro edit to ${file.name}'s instructions.`)
    return true
  },

  /** Warns at 80% of a sprint's budget, and pauses the sprint at 100%: as a card costs something, and before any starts. */
  checkSprintBudget(this: Office, sprintId: string | undefined): void {
    const sprint = this.sprintById(sprintId)
    if (sprint?.status !== 'active' || !sprint.budgetUsd) return
    const { id, goal, budgetUsd, warned = [] } = sprint
    const spent = this.spentInSprint(sprint)
    const budget = dollars(budgetUsd)
    const notices = NOTICES[appView()]
    const announce = (text: string, tone: 'info' | 'error', short: string): void => {
      this.tell(text, tone)
      this.callPerson(short)
      this.note(this.leadId, text)
      this.saveSprints()
    }
    if (spent >= budgetUsd && !warned.includes(100)) {
      this.changeSprint(sprint, { paused: true, warned: [...new Set([...warned, 80, 100])] })
      const isOwn = (taskId: string): boolean => this.cardForTask(taskId)?.sprintId === id
      this.parkQueued(isOwn, `${BUDGET_OPENING}${budget} budget is used.`)
      const text = `Sprint paused: "${goal}" has used its ${budget} budget. Cards already running finish; no new ones start. Raise the budget on the board to go on.`
      announce(text, 'error', notices.sprintBudgetUsed)
    } else if (spent >= budgetUsd * 0.8 && !warned.includes(80)) {
      this.changeSprint(sprint, { warned: [...warned, 80] })
      announce(
        `Sprint "${goal}" has used 80% of its ${budget} budget (${dollars(spent)}).`,
        'info',
        notices.sprintBudgetNearlyUsed,
      )
    }
  },

  /** Whether a card's sprint has used its budget, so that nothing starts the card by itself. */
  inPausedSprint(this: Office, { sprintId }: BoardCard): boolean {
    const sprint = this.sprintById(sprintId)
    return sprint?.status === 'active' && sprint.paused === true
  },

  /** Has the cards go on that stopped for their sprint's budget, once that is higher. A teammate may have raised it. */
  answerSprintParks(this: Office): void {
    for (const { id, sprintId, needsInput } of this.board.inColumn('doing')) {
      const { status, paused } = this.sprintById(sprintId) ?? {}
      if (isSprintPark(needsInput) && status === 'active' && !paused)
        this.answerCard(id, 'Carry on', { byItself: true })
    }
  },

  /** Adds a point to a sprint's burndown when something has changed, or with `force`; true when it did. */
  sampleBurndown(this: Office, sprint: Sprint, force = false): boolean {
    const { id, budgetUsd, burndown } = sprint
    const own = this.board.inSprint(id)
    const usd = budgetUsd ? Math.max(0, budgetUsd - sprintSpend(sprint, own)) : undefined
    const point = { at: Date.now(), cards: cardsLeft(sprint, own), ...(usd !== undefined && { usd }) }
    const last = burndown.at(-1)
    const isSameCards = !force && last?.cards === point.cards
    if (isSameCards && Math.abs((last.usd ?? 0) - (usd ?? 0)) < 0.01) return false
    const earlier = isSameCards && point.at - last.at < POINT_MS ? burndown.slice(0, -1) : burndown
    this.changeSprint(sprint, { burndown: [...earlier, point].slice(-MOST_POINTS) })
    return true
  },

  /** What can hold back all of the project's work at once. */
  limits(this: Office): Limits {
    return {
      autopilot: this.state.autopilot,
      dailyBudget: this.settings.budget.dailyUsd,
      spendToday: this.spendToday(),
      unlimitedUsage: this.leftToday() === Infinity,
      teamBudget: this.teamBudget(),
    }
  },

  /** Why cards wait for the person, by their ids. */
  needsOfPerson(this: Office): ReadonlyMap<string, string> {
    const { autopilot, tasks, worktrees, taskInbox } = this.state
    const agents = [...this.agents.values()].map(({ info }) => info)
    const office = {
      ...this.limits(),
      board: this.board.list,
      autopilot,
      tasks,
      worktrees,
      taskInbox,
      agents,
      sprints: this.sprints,
      ...(this.settings.autoApproveTasks && { autoStart: true as const }),
      myReviews: this.myReviews(),
    }
    return new Map(
      this.board.list.flatMap(card => {
        const why = card.column === 'done' ? undefined : whyNeedsYou(card, office, appView())
        return why ? [[card.id, why]] : []
      }),
    )
  },

  /** The project's part of the stand-up. */
  standupData(this: Office, projectId: string, name: string, since: Timestamp): StandupProject {
    const { board } = this
    const sprint = this.sprints.find(({ status }) => status === 'active')
    const own = sprint ? board.inSprint(sprint.id) : []
    const needs = this.needsOfPerson()
    return {
      projectId,
      name,
      done: board
        .inColumn('done')
        .filter(card => card.updatedAt > since && !wasReplaced(card) && !wasCancelled(card))
        .map(({ title }) => title),
      doing: board.inColumn('doing').flatMap(({ id, title, assignee, taskId }) =>
        needs.has(id)
          ? []
          : {
              title,
              who: whoIs(this, assignee),
              // One that is yet to begin, or paused, may have its agent at work on another.
              now:
                this.taskById(taskId)?.status === 'running'
                  ? this.agents.get(assignee ?? '')?.info.activity?.label
                  : undefined,
            },
      ),
      blocked: board.list.flatMap(({ id, title, column, blocked, blockedBy = [] }) => {
        const before = blockedBy
          .flatMap(other => board.get(other) ?? [])
          .filter(card => card.column !== 'done')
        const need = needs.get(id)
        if (column === 'done' || (!blocked && !before.length && !need)) return []
        const why = blocked || need || `waiting on ${before.map(card => card.title).join(', ')}`
        return { title, why }
      }),
      spendToday: this.spendToday(),
      ...(this.tokensToday().unpriced && { unpricedToday: true }),
      sprint: sprint && {
        goal: sprint.goal,
        spent: sprintSpend(sprint, own),
        budget: sprint.budgetUsd,
        left: cardsLeft(sprint, own),
        total: own.length,
      },
    }
  },
}

/** Whether a card stopped because its sprint had used its budget. */
export const isSprintPark = (park: CardInput | undefined): boolean =>
  park?.reason === 'budget' && park.question.startsWith(BUDGET_OPENING)

const whoIs = (office: Office, assignee: string | undefined): string => {
  if (!assignee) return 'nobody'
  if (assignee === 'me') return 'you'
  return isPerson(assignee) ? personName(assignee) : office.nameOf(assignee)
}
