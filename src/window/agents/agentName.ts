import type { AgentInfo } from '../../shared/agents/agents'

/** An agent's name; the id of one that has left the team. */
export const agentName = (agents: readonly AgentInfo[], agentId: string): string =>
  agents.find(({ id }) => id === agentId)?.name ?? agentId
