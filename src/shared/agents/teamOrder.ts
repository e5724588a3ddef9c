/** Who is on a team of the business, and in which order the org chart lists them. */
import type { Area } from '../focused/business'
import type { AgentConfig } from './agents'

type Member = Pick<AgentConfig, 'id' | 'area' | 'orchestrator' | 'builtIn' | 'hiredAt'>

/** Whether an agent was hired to do jobs: not the manager, not a sub-lead, and none of the app's own. */
export const isHire = ({
  orchestrator,
  lead,
  builtIn,
}: Pick<AgentConfig, 'orchestrator' | 'lead' | 'builtIn'>): boolean => !orchestrator && !lead && !builtIn

/** The team's hires in the order they came. Those from before hire times were kept come first. */
const teamHires = <Agent extends Member>(agents: readonly Agent[], areaId: string): readonly Agent[] =>
  agents
    .filter(({ area, orchestrator, builtIn }) => area === areaId && !orchestrator && !builtIn)
    .toSorted((a, b) => (a.hiredAt ?? 0) - (b.hiredAt ?? 0))

/** The hire that leads the team; nothing for a team without hires, which the manager looks after. */
export const teamLead = <Agent extends Member>(agents: readonly Agent[], area: Area): Agent | undefined => {
  const hires = teamHires(agents, area.id)
  return hires.find(({ id }) => id === area.leadId) ?? hires[0]
}

/** The lead, then the others in the order they came. */
export const teamInOrder = <Agent extends Member>(agents: readonly Agent[], area: Area): readonly Agent[] => {
  const lead = teamLead(agents, area)
  return lead ? [lead, ...teamHires(agents, area.id).filter(agent => agent !== lead)] : []
}
