/*
 * Draws the narrow sidebar: buttons for the places on top, below them the agents as a tree of
 * avatars that shrink with depth. Rail asks childrenOf for the agents at the top, and each Branch
 * asks it again for those under its own agent. childrenOf guards the tree against missing bosses
 * and circles in reportsTo, so that everyone has a spot in it. Clicks lead to a place or an
 * agent's chat, as in the wide sidebar.
 */
import type { AgentInfo } from '../../shared/agents/agents'
import { isOwnReviewer } from '../../shared/agents/reviewer'
import { roleOf } from '../../shared/agents/roleOf'
import { dotted } from '../../shared/basics/words'
import type { Place } from '../app/places/places'
import { useTerm, useView } from '../app/view'
import { ProjectBadge } from '../projects/ProjectBadge'
import { withCombo } from '../settings/keys'
import { useCombos } from '../settings/useCombos'
import { Button } from '../ui/buttons/Button'
import { Dot } from '../ui/signs/Dot'
import { Icon } from '../ui/signs/Icon'
import { Avatar } from '../agents/Avatar'
import { countsOf, FOCUSED_PLACES, placesOf, useUrgentMarks } from './projectPlaces'
import type { SidebarParts } from './Sidebar'
import { RAIL_WIDTH } from './sidebarWidth'
import { StatusDot } from '../agents/StatusBadge'
import './Rail.css'

/** The sidebar while it is collapsed: the same places and agents, as pictures alone. */
export const Rail = (parts: SidebarParts) => {
  const { project, office, view, onView, openDialog } = parts
  const term = useTerm()
  const combos = useCombos()
  // Decides three things: the Focused view has its fixed places, no button to all projects and no
  // button to add a specialist.
  const focused = useView() === 'simple'
  const marks = useUrgentMarks(parts)
  // The agents place shows this dot instead of an urgent mark, and nothing when its count is 0 or
  // unset.
  const working = countsOf(parts).agents ? <Dot tone="ready" label="Working" /> : null
  const openSettings = (): void => openDialog({ kind: 'project' })
  return (
    <nav className="rail" aria-label={project.name} style={{ width: RAIL_WIDTH }}>
      {!focused && (
        <Button
          icon="home"
          label={term('allProjects')}
          tip={withCombo(term('allProjects'), combos.get('home'))}
          onClick={parts.onHome}
        />
      )}
      <Button
        icon="sidebar"
        label="Expand sidebar"
        tip={withCombo('Expand sidebar', combos.get('toggleSidebar'))}
        onClick={parts.onToggleCollapse}
      />
      <button
        type="button"
        className="rail-button"
        aria-label={project.name}
        data-tip={project.name}
        onClick={openSettings}
      >
        <ProjectBadge name={project.name} size={28} />
      </button>
      <hr />
      {(focused ? FOCUSED_PLACES : placesOf(parts)).map(({ id, label, icon }) => (
        <button
          key={id}
          type="button"
          className="rail-button"
          aria-label={label}
          aria-current={view === id ? 'page' : undefined}
          data-tip={id === 'agents' ? 'Agents: everything in progress' : label}
          onClick={() => onView(id)}
        >
          <Icon name={icon} size={16} />
          <span className="rail-mark">{id === 'agents' ? working : marks[id]}</span>
        </button>
      ))}
      <hr />
      <div className="rail-agents">
        {childrenOf(office.agents, undefined).map(agent => (
          <Branch key={agent.id} parts={parts} agent={agent} depth={0} />
        ))}
        {!focused && (
          <Button icon="plus" label="Add specialist" onClick={() => openDialog({ kind: 'add' })} />
        )}
      </div>
      {parts.profile({ compact: true, onProjectSettings: openSettings })}
    </nav>
  )
}

/** The size of an avatar, in pixels, by how far its agent is from the top. Those further down don't show. */
const SIZES: readonly number[] = [30, 22, 18]

type BranchProps = { readonly parts: SidebarParts; readonly agent: AgentInfo; readonly depth: number }

/**
 * Draws an agent and then, through itself, those under it. They are siblings in the markup, not
 * nested, so only the avatar's size tells the depth.
 */
const Branch = ({ parts, agent, depth }: BranchProps) => {
  const { office, current, view, onView, onSelectAgent } = parts
  // Depths 0, 1 and 2 give 30, 22 and 18; depth 3 gives undefined, which ends the recursion below.
  const size = SIZES[depth]
  // The hook has to run before the early return, since React needs the same hooks on every render.
  // Outside the Focused view page is undefined, which equals no view, so only an open chat can
  // then make the button current.
  const page = useView() === 'simple' ? pageOf(agent) : undefined
  if (size === undefined) return null
  const tip = dotted(agent.name, roleOf(agent))
  return (
    <>
      <button
        type="button"
        className="rail-button"
        aria-label={agent.name}
        aria-current={view === page || (view === 'chat' && agent.id === current) ? 'page' : undefined}
        data-tip={tip}
        onClick={() => (page ? onView(page) : onSelectAgent(agent.id))}
      >
        <Avatar agent={agent} size={size} />
        {agent.status !== 'idle' && (
          <span className="rail-mark">
            <StatusDot status={agent.status} />
          </span>
        )}
      </button>
      {childrenOf(office.agents, agent.id).map(child => (
        <Branch key={child.id} parts={parts} agent={child} depth={depth + 1} />
      ))}
    </>
  )
}

/** Where the manager and the checker lead in the Focused view, as in the whole sidebar. */
const pageOf = (agent: AgentInfo): Place | undefined =>
  agent.orchestrator ? 'home' : isOwnReviewer(agent) ? 'checker' : undefined

/** Who stands under an agent. Whoever reports to nobody that is there, or in the end to itself, stands under the lead. */
const childrenOf = (agents: readonly AgentInfo[], parentId: string | undefined): readonly AgentInfo[] => {
  // Undefined without a lead. Whoever would have been put under the lead then has no parent
  // either, and so shows at the top.
  const leadId = agents.find(({ orchestrator }) => orchestrator)?.id
  const bossOf = ({ reportsTo }: AgentInfo): AgentInfo | undefined =>
    agents.find(({ id }) => id === reportsTo)
  // Walks up from boss to boss and tells whether the way comes back to the agent. Say A reports to
  // B and B to A: from A the walk collects B, then A, and stops at B, so A is in the set. If C
  // reports to A, the walk from C collects A and B but not C, so C stays under A.
  const reportsToItself = (agent: AgentInfo): boolean => {
    const above = new Set<AgentInfo>()
    // The walk ends at the top, at the lead or at someone already collected. Without the last
    // condition a circle would keep it going for ever.
    for (let boss = bossOf(agent); boss && !boss.orchestrator && !above.has(boss); boss = bossOf(boss))
      above.add(boss)
    return above.has(agent)
  }
  const parentOf = (agent: AgentInfo): string | undefined => {
    if (agent.orchestrator) return undefined
    // In a circle of A and B, each would be only the other's child and neither would be reached
    // from the top, so both go under the lead. The same fallback takes in those whose reportsTo
    // matches nobody.
    return reportsToItself(agent) ? leadId : (bossOf(agent)?.id ?? leadId)
  }
  // Filtering keeps the order of the agents list among siblings. With undefined as parent it gives
  // the lead, or without a lead all who have no usable boss.
  return agents.filter(agent => parentOf(agent) === parentId)
}
