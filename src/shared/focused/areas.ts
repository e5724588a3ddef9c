/** How a setup that the owner approved becomes the business's teams. */
import type { AgentInfo } from '../agents/agents'
import type { NewTeam, ProposedArea } from '../agents/proposals'
import { isHire, teamInOrder } from '../agents/teamOrder'
import { freeId, sameName, slug } from '../basics/words'
import type { Area } from './business'

/** The id that a team's name makes. */
const areaId = (name: string): string => slug(name) || 'area'

/**
 * The teams of a setup, one for each proposed and in their order. A team that stays keeps its id, its lead, its
 * standing jobs and its lessons, also under another name if it covers the same. `hiredInto` are the teams that the
 * hires' files name.
 */
export const areasOf = (
  proposed: readonly ProposedArea[],
  current: readonly Area[],
  hiredInto: readonly string[],
): readonly Area[] => {
  const used = new Set<string>()
  const take = (id: string): string => (used.add(id), id)
  const keep = (isSame: (area: Area) => boolean): string | undefined => {
    const same = current.find(area => isSame(area) && !used.has(area.id))
    return same && take(same.id)
  }
  const named = proposed.map(({ name }) => keep(area => sameName(area.name, name)))
  const kept = proposed.map(
    ({ covers }, at) => named[at] ?? keep(area => covers.trim() !== '' && sameName(area.covers, covers)),
  )
  // Names in another alphabet all make the same id, which so says nothing of which team is meant.
  const known = new Set([...current.map(({ id }) => id), ...hiredInto])
  const isTaken = (id: string): boolean => used.has(id) || (/^area(-\d+)?$/.test(id) && known.has(id))
  return proposed.map(({ name, covers, items, knows }, at): Area => {
    const id = kept[at] ?? take(freeId(areaId(name), isTaken))
    const { leadId, routines, lessons } = current.find(area => area.id === id) ?? {}
    return {
      id,
      name,
      covers,
      ...(items?.length && { items }),
      ...(knows && { knows }),
      ...(leadId && { leadId }),
      ...(routines?.length && { routines }),
      ...(lessons?.length && { lessons }),
    }
  })
}

type Person = Pick<AgentInfo, 'id' | 'name' | 'area' | 'orchestrator' | 'lead' | 'builtIn' | 'hiredAt'>

/** For each team of a setup, the names of today's people who would be on it. Whom it names for a team would go there. */
export const staffOfSetup = (
  proposed: readonly ProposedArea[],
  current: readonly Area[],
  agents: readonly Person[],
): readonly (readonly string[])[] => {
  const hiredInto = agents.flatMap(({ area }) => area ?? [])
  const teams = areasOf(proposed, current, hiredInto)
  const moved = agents.map(agent => {
    const named = proposed.findIndex(({ hire }) => hire && sameName(hire.name, agent.name))
    const team = isHire(agent) && teams[named]
    return team ? { ...agent, area: team.id } : agent
  })
  return teams.map(team => teamInOrder(moved, team).map(({ name }) => name))
}

/** The business's teams as they stand, and one more. One that was set up since it was suggested only gets its hire. */
export const withNewTeam = (current: readonly Area[], team: NewTeam): readonly ProposedArea[] => {
  const hire = team.firstHire && { hire: team.firstHire }
  const same = current.find(({ name }) => sameName(name, team.name))
  const teams = current.map(({ id, name, covers, items, knows }) => ({
    name,
    covers,
    ...(items?.length && { items }),
    ...(knows && { knows }),
    ...(id === same?.id && hire),
  }))
  return same ? teams : [...teams, { name: team.name, covers: team.covers, ...hire }]
}
