import type { AgentInfo } from '../../shared/agents/agents'
import { nameInId } from '../../shared/agents/hires'

/** An agent's name; the id of one that has left the team, or is a teammate's. */
export const agentName = (agents: readonly AgentInfo[], agentId: string): string =>
  agents.find(({ id }) => id === agentId)?.name ?? nameInId(agentId)
