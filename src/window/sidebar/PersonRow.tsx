/*
 * Wraps SidebarRow for people whose state matters to the owner. standingOf joins the look of an
 * agent's status with the number of things waiting for the owner, and PersonRow turns that into a
 * tip, a chip or word beside the name, and marks at the far end. OrgTeamView uses standingOf too,
 * so a folded team and its rows agree.
 */
import type { AgentInfo } from '../../shared/agents/agents'
import { dotted } from '../../shared/basics/words'
import { officeNeeds } from '../focused/needs/officeNeeds'
import { statusLook } from '../focused/people/status'
import { Chip } from '../ui/signs/Chip'
import { Count } from '../ui/signs/Count'
import { Dot } from '../ui/signs/Dot'
import type { SidebarParts } from './Sidebar'
import type { SidebarRowProps } from './SidebarRow'
import { SidebarRow } from './SidebarRow'

/**
 * The props left out are those PersonRow fills in itself, so a caller can't set them and
 * contradict the standing.
 */
type PersonRowProps = Omit<SidebarRowProps, 'project' | 'say' | 'tags' | 'marks' | 'tip'> & {
  readonly parts: SidebarParts
  readonly tag?: string | undefined
}

/** Someone of the business, with a word on how they stand and how much waits for the owner from them. */
export const PersonRow = ({ parts, tag, ...row }: PersonRowProps) => {
  const { agent, line } = row
  const look = standingOf(parts, agent)
  // What waits for the owner comes before the status: with 2 things waiting, the tip says "Needs
  // you: 2" and leaves the status title out.
  const status = look.needs ? `Needs you: ${look.needs}` : !look.quiet && look.title
  // A given tag takes the place of the new hire's label, so a team lead just hired shows "Team
  // lead".
  const label = tag ?? (look.newHire && look.short)
  return (
    <SidebarRow
      {...row}
      project={parts.project}
      say={parts.say}
      tip={dotted(agent.name, line, status)}
      tags={
        <>
          {label && (
            <Chip small tone={tag ? undefined : 'accent'}>
              {label}
            </Chip>
          )}
          {!look.needs && !look.quiet && !look.newHire && (
            <span className={look.dot === 'free' ? 'small muted' : 'small'}>{look.short}</span>
          )}
        </>
      }
      marks={
        <>
          {look.needs > 0 && (
            <>
              <Count>{look.needs}</Count>
              <span className="spoken">Needs you: {look.needs}</span>
            </>
          )}
          {look.dot !== 'free' && <Dot tone={look.dot} />}
        </>
      }
    />
  )
}

/** How someone stands, and how many things wait for the owner from them. */
export const standingOf = ({ office }: SidebarParts, agent: AgentInfo) => {
  const look = statusLook(agent, office)
  const needs = officeNeeds(office).by.get(agent.id) ?? 0
  // Anything waiting overrides the status dot, so a busy agent with 1 thing waiting gets "needs";
  // with 0 the dot of the status stays.
  return { ...look, needs, dot: needs > 0 ? ('needs' as const) : look.dot }
}
