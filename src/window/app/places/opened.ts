/** What is open: the project, its office, and the agent and the place that it shows. */
import type { AgentInfo } from '../../../shared/agents/agents'
import type { Project } from '../../../shared/app/projects'
import type { View } from '../../../shared/app/view'
import { showsTeamChat } from '../../../shared/board/people'
import type { TeamState } from '../../../shared/server/teamServer'
import { everyone } from '../../agents/everyone'
import type { AppState, OfficeState } from '../state/officeState'
import type { Place } from './places'
import { isNewProject, placeShown } from './places'
import { hasScreen } from './screens'
import type { Navigation } from './useNavigation'

export type Opened = {
  /** Nothing on home. */
  readonly project: Project | undefined
  readonly office: OfficeState | undefined
  readonly lead: AgentInfo | undefined
  /** The agent whose chat the project shows. */
  readonly agent: AgentInfo | undefined
  readonly place: Place
  readonly hasTeamChat: boolean
  /** Names what the main area shows: "home", a chat, or another place of a project. */
  readonly chatKey: string
}

export const openedOf = (
  state: AppState,
  { projectId, agents, places }: Pick<Navigation, 'projectId' | 'agents' | 'places'>,
  view: View,
  team: TeamState | undefined,
): Opened => {
  const project = state.projects.find(({ id }) => id === projectId)
  const office = project && state.offices[project.id]
  const lead = office?.agents.find(({ orchestrator }) => orchestrator)
  const chosen = project && agents[project.id]
  const agent = (office && everyone(office).find(({ id }) => id === chosen)) ?? lead
  const hasTeamChat = Boolean(team && project && showsTeamChat(team, project))
  const place = placeShown(project && places[project.id], {
    view,
    isNew: office !== undefined && isNewProject(office),
    hasScreen: wanted => hasScreen(view, wanted) && (wanted !== 'team' || hasTeamChat),
  })
  const shown = place === 'chat' ? (agent?.id ?? place) : place
  const chatKey = project ? `${project.id}:${shown}` : 'home'
  return { project, office, lead, agent, place, hasTeamChat, chatKey }
}
