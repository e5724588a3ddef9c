/** Who is on the team, what they said, and how the window learns of it. */
import { randomUUID } from 'node:crypto'
import type { AgentConfig, AgentInfo, AgentStatus } from '../../shared/agents'
import type { ChatMessage, NewMessage } from '../../shared/chat'
import type { Snapshot } from '../../shared/officeEvents'
import type { LiveAgent } from './liveAgent'
import type { Office } from './office'

/**
 * The methods share the `agents` and `messages` maps, both keyed by agent id. Changes to a chat or
 * a status go into them first and are emitted after, so a listener that reads the state finds it
 * up to date.
 */
export const stateMethods = {
  /** Takes the roster: new agents join, those that stay keep what they are doing. */
  setTeam(this: Office, configs: readonly AgentConfig[]): void {
    // With several orchestrators in the roster, the first one counts.
    this.leadId = configs.find(config => config.orchestrator)?.id ?? ''
    for (const config of configs) {
      const agent = this.agents.get(config.id)
      const info = infoOf(config, agent?.info)
      // Assigning into the same object keeps its `queue` and `running`, and whoever already holds
      // this agent sees the new config.
      if (agent) Object.assign(agent, { config, info })
      else this.agents.set(config.id, { config, info, queue: [], running: false })
    }
  },

  /** Everything the window shows of this office. */
  snapshot(this: Office): Snapshot {
    // Agents come in the order in which they first joined, since setting up a known one again
    // doesn't move it in the map.
    return {
      projectId: this.projectId,
      me: 'me',
      agents: [...this.agents.values()].map(agent => agent.info),
      messages: Object.fromEntries(this.messages),
      olderMessages: {},
      permissions: [],
      tasks: [],
      taskInbox: [],
      board: [],
      sprints: [],
      autopilot: { status: 'idle', plan: [] },
      autopilotAskOnly: false,
      proposals: [],
      notes: [],
      handoffs: [],
      changelog: [],
      changelogCount: 0,
      turns: [],
      commands: [],
      outputs: [],
      worktrees: {},
      git: false,
      areas: [],
      suggestions: [],
      rhythmRuns: [],
      businessLessons: [],
      spendToday: 0,
      tokensToday: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
      modelTable: [],
      settingsRev: 0,
    }
  },

  // Throws for an unknown id, so callers need no check of their own.
  mustGet(this: Office, agentId: string): LiveAgent {
    const agent = this.agents.get(agentId)
    if (!agent) throw new Error(`Unknown agent: ${agentId}`)
    return agent
  },

  /** Adds a message to an agent's chat and shows it. */
  addMessage(this: Office, agentId: string, message: NewMessage): ChatMessage {
    const added: ChatMessage = { ...message, id: randomUUID(), at: Date.now() }
    // A new list takes the place of the old one, so an earlier snapshot doesn't grow with it.
    this.messages.set(agentId, [...(this.messages.get(agentId) ?? []), added])
    this.emit({ type: 'message', agentId, message: added })
    return added
  },

  // A status that stays the same emits nothing. Otherwise `info` is replaced by a copy, and one
  // handed out before keeps its old status.
  setStatus(this: Office, agent: LiveAgent, status: AgentStatus): void {
    if (agent.info.status === status) return
    agent.info = { ...agent.info, status }
    this.emitAgent(agent)
  },

  emitAgent(this: Office, agent: LiveAgent): void {
    this.emit({ type: 'agent', agent: agent.info })
  },
}

/**
 * Only status and cost carry over: an agent at 2 dollars stays there, a new one starts idle at 0.
 * Optional fields that are unset in the config are left out altogether.
 */
const infoOf = (config: AgentConfig, before: AgentInfo | undefined): AgentInfo => {
  const { id, name, role, color, icon, orchestrator, lead, reportsTo, area, builtIn, hiredAt } = config
  return {
    id,
    name,
    role,
    color,
    ...(icon && { icon }),
    orchestrator,
    lead,
    ...(reportsTo && { reportsTo }),
    ...(area && { area }),
    ...(builtIn && { builtIn }),
    ...(hiredAt && { hiredAt }),
    status: before?.status ?? 'idle',
    costUsd: before?.costUsd ?? 0,
    defaultPermissionMode: config.permissionMode ?? 'acceptEdits',
  }
}
