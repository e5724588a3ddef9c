/*
 * Renders the navigation of one open project: a home button, the project's name, a button for each
 * agent and the view switch. It keeps no selection of its own: the open agent comes in as a prop,
 * and clicks go out through callbacks. An agent's dot combines its status in the office with the
 * typing state found by its id.
 */
import type { Project } from '../../shared/projects'
import type { Settings } from '../../shared/settings'
import type { OfficeState } from '../app/officeState'
import { useTyping } from '../app/streaming'
import { ViewSwitch } from '../settings/ViewSwitch'
import { Button } from '../ui/Button'
import { AgentAvatar, statusOf } from './AgentAvatar'
import { Dot } from '../ui/Dot'
import './Sidebar.css'

type SidebarProps = {
  readonly project: Project
  readonly office: OfficeState
  readonly settings: Settings
  /** The agent whose chat is open. */
  readonly current?: string
  readonly onSelectAgent: (agentId: string) => void
  readonly onHome: () => void
}

/** The open project and its team. */
export const Sidebar = ({ project, office, settings, current, onSelectAgent, onHome }: SidebarProps) => {
  // A status of needs_you outranks typing, and an idle agent gets no dot at all, so typing shows
  // for neither of them.
  const typing = useTyping(project.id)
  return (
    <nav className="sidebar" aria-label={project.name}>
      <Button kind="quiet" icon="home" className="sidebar-home" onClick={onHome}>
        Home
      </Button>
      <h2>{project.name}</h2>
      <ul>
        {office.agents.map(agent => (
          <li key={agent.id}>
            <button
              type="button"
              className="sidebar-agent"
              aria-current={agent.id === current || undefined}
              onClick={() => onSelectAgent(agent.id)}
            >
              <AgentAvatar agent={agent} size={24} />
              <span>{agent.name}</span>
              {agent.status !== 'idle' && <Dot {...statusOf(agent, typing[agent.id])} />}
            </button>
          </li>
        ))}
      </ul>
      <footer>
        <ViewSwitch settings={settings} />
      </footer>
    </nav>
  )
}
