/** Who is on the team, what each agent is doing, and how the window learns of it. */
import { isDeepStrictEqual } from 'node:util'
import { defaultEffortFor } from '../../../shared/accounts/effort'
import { isAcp } from '../../../shared/accounts/plans'
import type {
  AgentActivity,
  AgentConfig,
  AgentInfo,
  AgentStatus,
  StartList,
} from '../../../shared/agents/agents'
import { nameInId } from '../../../shared/agents/hires'
import { teamLead } from '../../../shared/agents/teamOrder'
import type { Area } from '../../../shared/focused/business'
import { isUnderWay } from '../../../shared/tasks/taskStates'
import { hasTeam } from '../../agents/newAgents'
import { appView } from '../../basics/appView'
import { withoutNewPowers } from '../../files/project/folderTrust'
import type { Office } from '../office'
import type { CutOff, SavedAgent } from '../state/projectState'
import type { LiveAgent } from './liveAgent'

export const teamMethods = {
  /** The team at opening. Whom the quit kept from something does that also on a branch that lacks their file. */
  openTeam(this: Office, found: readonly AgentConfig[], { waiting }: CutOff): void {
    const { team, inFlight, tasks } = this.state
    const here = new Set(found.map(({ id }) => id))
    const cutOff = [...waiting, ...inFlight, ...tasks.list.filter(isUnderWay)]
    const busy = new Set(cutOff.map(({ agentId }) => agentId))
    const away = team.list.filter(({ id, orchestrator }) => busy.has(id) && !here.has(id) && !orchestrator)
    this.setTeam([...found, ...away])
    for (const { id } of away) this.mustGet(id).isAway = true
  },

  /** Takes another roster. What changed applies from each agent's next turn; what runs goes on. */
  setTeam(this: Office, roster: readonly AgentConfig[]): void {
    this.leadId = roster.find(({ orchestrator }) => orchestrator)?.id ?? ''
    this.rosterVersion += 1
    const isOpening = !this.agents.size
    for (const config of roster) {
      this.state.team.put(config)
      this.chatOf(config.id)
      const agent = this.agents.get(config.id)
      if (agent && !agent.running && !isAcp(config)) this.stopAcp(agent)
      const info = this.infoOf(config, agent?.info)
      if (agent) Object.assign(agent, { config, info, hasLeft: undefined })
      else this.agents.set(config.id, { config, info, queue: [], running: false })
    }
    const onTeam = new Set(roster.map(({ id }) => id))
    for (const [id, agent] of this.agents) if (!onTeam.has(id)) this.letGo(agent)
    this.state.former = this.state.former.filter(({ id }) => !onTeam.has(id))
    this.keepTeam()
    this.soonOnce('fail left tasks', () => this.failOrphanedTasks(isOpening ? GONE_SINCE_QUIT : NOT_ON_TEAM))
    this.settleLeads(roster)
    this.supersedeHired()
    if (!isOpening) {
      this.pumpSoon()
      // A card may wait for a program that its agent doesn't run on any more.
      this.soonOnce('look at the limits', () => this.limitReset())
      this.emitSnapshot()
    }
    this.persist()
  },

  /** An agent isn't on the team any more. It starts nothing new, and is gone once its turn has ended. */
  letGo(this: Office, agent: LiveAgent): void {
    const { config, info } = agent
    agent.hasLeft = true
    const { costUsd, defaultPermissionMode } = info
    const former: AgentInfo = {
      ...identityOf(config),
      costUsd,
      defaultPermissionMode,
      status: 'idle',
      hasLeft: true,
    }
    this.state.former = [...this.state.former.filter(({ id }) => id !== former.id), former].slice(
      -MOST_FORMER,
    )
    this.dropQueue(agent)
    if (this.startWaiting(agent.config.id))
      this.emit({ type: 'attention_resolved', key: `start:${agent.config.id}` })
    if (agent.running) return
    this.stopAcp(agent)
    this.agents.delete(agent.config.id)
  },

  /** Ends the started tasks that nobody is left to go on with. */
  failOrphanedTasks(this: Office, result = NOT_ON_TEAM): void {
    for (const task of this.state.tasks.list) {
      if (!isUnderWay(task)) continue
      const agent = this.agents.get(task.agentId)
      if (agent && (!agent.hasLeft || task.status === 'running')) continue
      const card = this.cardForTask(task.id)
      if (card) this.saveCard({ id: card.id, waiting: undefined, needsInput: undefined })
      this.updateTask(task, { status: 'failed', result, queuePos: undefined })
      const why =
        appView() === 'simple'
          ? 'whoever did it has left your team. Needs you asks who should do it once nothing else runs.'
          : "its agent isn't on the team any more. Give it to someone else to run it again."
      const text = `“${card?.title ?? task.title}” stopped: ${why}`
      this.addMessage(this.leadId, { kind: 'note', tone: 'error', text })
    }
  },

  /**
   * Whether the folder shows a branch that has nobody of the team. It goes on as it was: a single new file there would make
   * its agent the lead, and everybody else would be gone.
   */
  isTeamElsewhere(this: Office): boolean {
    return !hasTeam(this.folder)
  },

  /** Takes over what a pull or an editor changed in the agents' files. */
  takeInTeam(this: Office): void {
    if (this.isTeamElsewhere()) return
    const found = this.loadRoster({ asIs: true }).map(config => this.asAllowed(config))
    const away = this.endingWork(found)
    const roster = [...found, ...away.map(({ config }) => config)]
    // Those who have left and only end their turn are no change.
    const before = [...this.agents.values()].filter(({ hasLeft }) => !hasLeft)
    const isSame =
      roster.length === before.length &&
      roster.every(config => isDeepStrictEqual(config, this.onTeam(config.id)?.config))
    if (!isSame) this.setTeam(roster)
    for (const agent of this.agents.values()) {
      if (agent.isAway && !away.includes(agent)) this.pumpSoon()
      agent.isAway = away.includes(agent) || undefined
    }
  },

  /** The agents without a file who stay until they have done what they were given. The lead's place is another's by then. */
  endingWork(this: Office, found: readonly AgentConfig[]): readonly LiveAgent[] {
    const ids = new Set(found.map(({ id }) => id))
    const gone = [...this.agents.values()].filter(
      ({ config, hasLeft }) => !ids.has(config.id) && !hasLeft && !config.orchestrator,
    )
    return gone.filter(
      ({ config, running, queue }) =>
        running ||
        queue.length > 0 ||
        this.state.tasks.list.some(task => task.agentId === config.id && isUnderWay(task)),
    )
  },

  /**
   * Reads the agents' files after the person changed something about the team. Their yes was about the `chosen` alone:
   * what another's file newly allows still waits.
   */
  takeInChoice(this: Office, chosen: readonly string[] = []): void {
    if (this.isTeamElsewhere()) return
    const found = this.loadRoster().map(config =>
      chosen.includes(config.id) ? config : this.asAllowed(config),
    )
    const away = this.endingWork(found).filter(({ isAway }) => isAway)
    const roster = [...found, ...away.map(({ config }) => config)]
    const ids = new Set(roster.map(({ id }) => id))
    for (const id of this.agents.keys()) if (!ids.has(id)) this.state.team.delete(id)
    this.setTeam(roster)
  },

  /** An agent as its file says, but for what that newly allows. */
  asAllowed(this: Office, config: AgentConfig): AgentConfig {
    return withoutNewPowers(this.folder, config, this.state.team.get(config.id))
  },

  /** Gives every team of the business its lead. One whose file is missing leads it again when that is back. */
  settleLeads(this: Office, roster: readonly AgentConfig[]): void {
    const here = new Set(roster.map(({ id }) => id))
    const isMissing = (id = ''): boolean => !here.has(id) && this.state.team.get(id) !== undefined
    this.state.areas = this.state.areas.map((area): Area => {
      const leadId = teamLead(roster, area)?.id
      return leadId === area.leadId || isMissing(area.leadId) ? area : { ...area, leadId }
    })
  },

  /** An agent as the window sees it: what its file says, what is saved of it, and what it was doing before. */
  infoOf(this: Office, config: AgentConfig, before: AgentInfo | undefined): AgentInfo {
    const saved = this.savedForTeam(config)
    return {
      ...identityOf(config),
      ...shownOf(saved),
      status: before?.status ?? 'idle',
      runStart: before?.runStart,
      reviewing: before?.reviewing,
      recommending: before?.recommending,
      waiting: this.waitingCards(config.id),
      fileModel: config.model,
      startShifts: this.shownShifts(config.id),
      defaultPermissionMode: this.capMode(this.modeFor(config)),
      trust: this.trustOf(config, saved),
    }
  },

  /** The agent's cards that wait on other work; nothing when there are none. */
  waitingCards(this: Office, agentId: string): AgentInfo['waiting'] {
    const cards = this.board.waiting.filter(({ assignee }) => assignee === agentId)
    return cards.length ? cards.map(({ id }) => id) : undefined
  },

  /** What is saved of an agent, with what each has to have before it works. */
  savedForTeam(this: Office, config: AgentConfig): SavedAgent {
    const { agents } = this.state
    const saved = agents.get(config.id) ?? { costUsd: 0 }
    const { defaults } = this.settings
    const effort =
      saved.effort ??
      (isAcp(config)
        ? undefined
        : (defaults.effort ?? defaultEffortFor(saved.model ?? config.model ?? defaults.model)))
    const start = saved.start && this.startPending.has(config.id) ? saved.start : cutOffClosed(saved.start)
    const current = { ...saved, effort, start }
    agents.set(config.id, current)
    return current
  },

  mustGet(this: Office, agentId: string): LiveAgent {
    const agent = this.agents.get(agentId)
    if (!agent) throw new Error(`Unknown agent: ${agentId}`)
    return agent
  },

  /** An agent that can be given work: not one that was let go and only ends its turn. */
  onTeam(this: Office, agentId: string | undefined): LiveAgent | undefined {
    const agent = this.agents.get(agentId ?? '')
    return agent?.hasLeft ? undefined : agent
  },

  /** What an agent is called; its id when it has left, or is a teammate's. */
  nameOf(this: Office, agentId: string): string {
    return this.agents.get(agentId)?.info.name || nameInId(agentId)
  },

  /** Changes what is saved of an agent. */
  saveAgent(this: Office, agentId: string, patch: Partial<SavedAgent>): void {
    this.state.agents.set(agentId, { costUsd: 0, ...this.state.agents.get(agentId), ...patch })
    this.persist()
  },

  /** Shows an agent as it is now. */
  emitAgent(this: Office, agent: LiveAgent): void {
    this.emit({ type: 'agent', agent: agent.info })
    this.persist()
  },

  setStatus(this: Office, agent: LiveAgent, status: AgentStatus): void {
    if (agent.info.status === status) return
    agent.info = { ...agent.info, status }
    this.emitAgent(agent)
  },

  /** Shows what an agent is doing at this moment. */
  setActivity(this: Office, agent: LiveAgent, kind: AgentActivity['kind'], label: string): void {
    const { activity } = agent.info
    if (activity?.kind === kind && activity.label === label) return
    agent.info = { ...agent.info, activity: { kind, label, since: Date.now() } }
    this.emit({ type: 'agent', agent: agent.info })
  },

  /** Shows on its task what an agent is doing. It is never relied on, and gone after a restart. */
  setStep(this: Office, agent: LiveAgent, step: string): void {
    const task = this.state.tasks.get(agent.turn?.taskId)
    if (task?.status !== 'running' || !step || step === task.step) return
    this.state.tasks.put({ ...task, step })
    this.emit({ type: 'task', task: { ...task, step } })
  },

  /** While on, no new turn starts; turning it off goes on with what was queued. */
  holdTurns(this: Office, on: boolean): void {
    this.held = on
    if (!on) this.wakeQueues()
  },

  /** Whether no agent is at work. One that asks the person something isn't: after a restart it asks anew. */
  idle(this: Office): boolean {
    return [...this.agents.values()].every(
      ({ running, info }) => !running || this.hasPendingPermission(info.id),
    )
  },
}

/** Their jobs and documents name so many of those who have left. */
const MOST_FORMER = 200

const GONE_SINCE_QUIT = 'Interrupted because the app quit, and its agent is gone.'
const NOT_ON_TEAM = "Its agent isn't on the team any more."

/** Who an agent is, without what only its turns need. */
const identityOf = (config: AgentConfig) => {
  const { id, name, role, color, icon, orchestrator, lead, reportsTo, area, builtIn, hiredAt } = config
  const runtime = config.runtime === 'claude' ? undefined : config.runtime
  return { id, name, role, color, icon, orchestrator, lead, reportsTo, area, builtIn, hiredAt, runtime }
}

/** What the window shows of what is saved of an agent. */
const shownOf = (saved: SavedAgent) => {
  const { sessionId, costUsd, unpriced, context, connectors, lastActiveAt, lessons, start } = saved
  const { model, effort, permissionMode, slashCommands, addedCommands } = saved
  return {
    sessionId,
    costUsd,
    unpriced,
    context,
    connectors,
    lastActiveAt,
    slashCommands,
    addedCommands,
    lessons,
    start,
    model,
    effort,
    permissionMode,
  }
}

/** A getting-started list that was still being written when the app ended will get no more rows. */
const cutOffClosed = (start: StartList | undefined): StartList | undefined =>
  start?.preparing ? { items: [], createdAt: start.createdAt, doneAt: Date.now() } : start
