import type { AgentInfo } from '../../shared/agents/agents'
import type { OfficeState } from '../app/state/officeState'

/** The team, and behind it those who have left: their jobs and documents go on naming them. */
export const everyone = ({
  agents,
  former = [],
}: Pick<OfficeState, 'agents' | 'former'>): readonly AgentInfo[] =>
  former.length ? [...agents, ...former] : agents
