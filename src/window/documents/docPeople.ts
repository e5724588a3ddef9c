import type { AgentInfo } from '../../shared/agents/agents'
import type { Note } from '../../shared/documents/notes'

type People = readonly AgentInfo[]

/** The agent that keeps a document, or else the one that changed it last. */
export const keeperOf = ({ ownerId, updatedBy }: Note, agents: People): AgentInfo | undefined =>
  agents.find(({ id }) => id === ownerId) ?? agents.find(({ id }) => id === updatedBy)

/** The agent that answers for what a document says. */
export const authorOf = ({ ownerId, updatedBy, createdBy }: Note, agents: People): AgentInfo | undefined =>
  agents.find(({ id }) => id === (ownerId ?? updatedBy)) ?? agents.find(({ id }) => id === createdBy)
