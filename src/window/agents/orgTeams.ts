/** The teams of a business, as its org chart shows them. */
import type { AgentInfo } from '../../shared/agents/agents'
import { teamInOrder, teamLead } from '../../shared/agents/teamOrder'
import { freeId } from '../../shared/basics/words'
import type { Area } from '../../shared/focused/business'

export type OrgTeam = {
  /** By which it is remembered whether it is folded. */
  readonly key: string
  readonly name: string
  readonly hires: readonly AgentInfo[]
  /** Only a team that the owner made has one. */
  readonly area?: Area
  readonly leadId?: string | undefined
}

/** One for each area; before there are any, everyone is on one team. */
export const orgTeams = (agents: readonly AgentInfo[], areas: readonly Area[] = []): readonly OrgTeam[] => {
  const hires = agents.filter(({ orchestrator, builtIn }) => !orchestrator && !builtIn)
  if (!areas.length) return hires.length ? [{ key: 'team', name: 'Your team', hires }] : []
  const teams = areas.map(area => ({
    key: area.id,
    name: area.name,
    hires: teamInOrder(agents, area),
    area,
    leadId: teamLead(agents, area)?.id,
  }))
  const others = hires.filter(hire => !areas.some(({ id }) => id === hire.area))
  // The owner may have a team of that name.
  const key = freeId('other', id => areas.some(area => area.id === id))
  return others.length ? [...teams, { key, name: 'Other', hires: others }] : teams
}
