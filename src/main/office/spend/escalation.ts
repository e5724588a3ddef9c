/**
 * A card's way up the model ladder: the step it starts on, a stronger one when it struggles, and what its end teaches
 * about where the agent's next cards should start.
 */
import {
  adjustDifficulty,
  DIFFICULTIES,
  type Difficulty,
  DIFFICULTY_RUNG,
  indexOfStep,
  LADDER,
  type LadderStep,
  leadDefault,
  nextRung,
  rungOf,
  shiftedStep,
  startRung,
  type TaskEscalation,
} from '../../../shared/accounts/ladder'
import { asRuntime, CLAUDE } from '../../../shared/accounts/plans'
import { decideShift, type LadderOutcome, type StartShift } from '../../../shared/accounts/startShifts'
import type { AgentInfo } from '../../../shared/agents/agents'
import type { BoardCard } from '../../../shared/board/board'
import { escalationHandoff } from '../../../shared/tasks/handoffPrompts'
import { struggleReason } from '../../../shared/tasks/progress'
import type { Task } from '../../../shared/tasks/tasks'
import { STRUGGLES } from '../../../shared/tasks/taskStates'
import type { LiveAgent, Park } from '../agents/liveAgent'
import type { Office } from '../office'
import { addedText } from '../turns/briefing'

const OUTCOMES_KEPT = 300
/** What a task may cost where the project sets no budget, for telling what is cheap. */
const USUAL_BUDGET_USD = 5

export const escalationMethods = {
  /** The model that a task runs on: its place on the ladder, -1 when it has none there, and its name for people. */
  taskModel(this: Office, { agentId, escalation }: Task): { readonly rung: number; readonly label: string } {
    if (escalation) return { rung: indexOfStep(escalation.rung), label: escalation.label }
    const { config, info } = this.agents.get(agentId) ?? {}
    const { defaults } = this.settings
    const set = info?.model ?? config?.model ?? defaults.model
    const usual = config && leadDefault({ ...config, model: set })
    const model = set ?? usual?.model
    const rung = rungOf(model ?? '', info?.effort ?? defaults.effort ?? usual?.effort)
    return { rung, label: LADDER[rung]?.label ?? model ?? 'its model' }
  },

  /** Puts a card's task on its first step, unless its agent has a model of its own. */
  startStep(this: Office, agent: LiveAgent, task: Task): void {
    const { config, info } = agent
    const card = this.cardForTask(task.id)
    const mapped =
      card && startRung(card, { model: info.model ?? config.model, runtime: this.runtimeOf(agent) })
    if (!card || !mapped) return
    const shift = this.state.startShifts.get(info.id)?.[adjustDifficulty(card.difficulty, card.files)]
    const step = [shiftedStep(indexOfStep(mapped.id), shift?.offset), mapped].find(each =>
      this.allowsStep(each),
    )
    if (step) this.updateTask(task, { escalation: { start: step.id, ...placeOn(step), moves: [] } })
  },

  /** Whether the team's rules let agents run on a step. */
  allowsStep(this: Office, { model }: LadderStep): boolean {
    return this.capModel(model) === model
  },

  /** Moves a task that struggles one step up instead of asking the person; gives whether it did. */
  escalate(this: Office, card: BoardCard, task: Task, park: Park): boolean {
    const { enabled, top } = this.settings.escalation
    const agent = this.agents.get(task.agentId)
    if (!agent || !enabled || !STRUGGLES.has(park.reason)) return false
    if ((task.plan ?? asRuntime(agent.config.runtime)) !== CLAUDE) return false
    const from = this.taskModel(task)
    const { start, moves = [] } = task.escalation ?? {}
    const step = nextRung(from.rung, moves.length, top, each => this.allowsStep(each))
    if (!step) return false

    const { label } = step
    const reason = this.struggleWhy(task, park)
    const handoff = this.stuckHandoff(card, task, park, { from: from.label, to: label, reason })
    const prompt = [handoff, addedText(task.added)].filter(Boolean).join('\n\n')
    // The stronger model gets one more run of the checks, and no turns to fix what they find.
    this.freshStart(task, park.reason, this.settings.checks.maxFixes)
    this.resolveNeeds(task.id, `Moved up to ${label}`)
    const escalation = { start, ...placeOn(step), moves: [...moves, { label, reason, at: Date.now() }] }
    this.updateTask(task, { status: 'queued', escalation })
    const text = `“${card.title}”: Moved up to ${label}: ${reason}.`
    this.addMessage(task.agentId, { kind: 'note', tone: 'info', text, technical: true })
    this.logOutcome({ ...task, escalation }, 'moved-up', park.reason, reason)
    this.enqueueNext(agent, { prompt, source: 'task', taskId: task.id, fresh: true, purpose: 'handoff' })
    return true
  },

  /** Why a task got stuck, in a few words. */
  struggleWhy(this: Office, { checks }: Task, { reason, question }: Park): string {
    return struggleReason(reason, { tries: checks?.attempt, maxTurns: this.settings.maxTurns, question })
  },

  /** What the session is told that takes over a task which got stuck. */
  stuckHandoff(
    this: Office,
    { title }: BoardCard,
    task: Task,
    { reason, question }: Park,
    move: Record<'from' | 'to' | 'reason', string>,
  ): string {
    const { id, agentId, checks } = task
    return escalationHandoff({
      ...move,
      title,
      brief: this.fullBrief(task),
      question,
      changedFiles: this.changedBy(id) ?? [],
      checks: reason === 'checks' ? checks : undefined,
      lastReply: this.lastReply(agentId),
    })
  },

  /** Keeps how a finished task went, and moves its agent's start when its latest cards call for that. */
  learnFrom(this: Office, { id, agentId, escalation, costUsd = 0, turnsUsed = 0, checks }: Task): void {
    const card = this.cardForTask(id)
    if (!card || !escalation?.start) return
    const { state } = this
    const difficulty = adjustDifficulty(card.difficulty, card.files)
    const outcome: LadderOutcome = {
      cardId: card.id,
      agentId,
      difficulty,
      start: escalation.start,
      final: escalation.rung,
      escalations: escalation.moves.length,
      costUsd,
      turns: turnsUsed,
      ...(checks && !checks.isOld && { checksFirstTime: checks.ok && checks.attempt === 1 }),
      at: Date.now(),
    }
    state.outcomes = [...state.outcomes, outcome].slice(-OUTCOMES_KEPT)
    this.persist()
    const shift = decideShift(
      state.outcomes.filter(each => each.agentId === agentId && each.difficulty === difficulty),
      state.startShifts.get(agentId)?.[difficulty],
      indexOfStep(DIFFICULTY_RUNG[difficulty]),
      this.settings.budget.perTaskUsd || USUAL_BUDGET_USD,
      outcome.at,
    )
    if (!shift) return
    if (shift !== 'drop')
      this.addMessage(agentId, { kind: 'note', tone: 'info', text: shift.reason, technical: true })
    this.setShift(agentId, difficulty, shift === 'drop' ? undefined : shift)
  },

  /** Sets where an agent's cards of one difficulty start; without a shift, on the usual step. */
  setShift(this: Office, agentId: string, difficulty: Difficulty, shift: StartShift | undefined): void {
    const { startShifts } = this.state
    const { [difficulty]: _, ...others } = startShifts.get(agentId) ?? {}
    if (shift || Object.keys(others).length)
      startShifts.set(agentId, { ...others, ...(shift && { [difficulty]: shift }) })
    else startShifts.delete(agentId)
    this.showShifts(agentId)
  },

  /** Shows on an agent which of its starts have moved. */
  showShifts(this: Office, agentId: string): void {
    const agent = this.agents.get(agentId)
    if (!agent) return this.persist()
    agent.info = { ...agent.info, startShifts: this.shownShifts(agentId) }
    this.emitAgent(agent)
  },

  shownShifts(this: Office, agentId: string): AgentInfo['startShifts'] {
    const shifts = this.state.startShifts.get(agentId) ?? {}
    const shown = DIFFICULTIES.flatMap(difficulty => {
      const { reason, trial } = shifts[difficulty] ?? {}
      return reason === undefined ? [] : { difficulty, reason, ...(trial && { trial }) }
    })
    return shown.length ? shown : undefined
  },
}

const placeOn = ({ id, model, effort, label }: LadderStep): Omit<TaskEscalation, 'moves'> => ({
  rung: id,
  model,
  effort,
  label,
})
