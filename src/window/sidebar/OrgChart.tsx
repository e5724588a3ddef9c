/*
 * Draws the Focused view's list of the business from the office state: the manager's row, the
 * checker's row, then one OrgTeamView per team that orgTeams makes from agents and areas. The same
 * SidebarParts object goes down to each row, so rows share the open view, the current agent and
 * the callbacks. OrgFoot is drawn apart from the chart and offers growth as well as the other
 * places. Nothing here keeps state of its own; clicks go out through onView, onTalk, onSelectAgent
 * and act.
 */
import type { AgentInfo } from '../../shared/agents/agents'
import { CHECKER_ROLE } from '../../shared/agents/names'
import { isOwnReviewer } from '../../shared/agents/reviewer'
import { LONGEST_MANAGER_NAME, MANAGER } from '../../shared/focused/firstRun'
import { reviewLine } from '../../shared/focused/jobs/atWork'
import { Dot } from '../ui/signs/Dot'
import { Icon } from '../ui/signs/Icon'
import { MenuItem } from '../ui/overlays/Menu'
import { useNow } from '../ui/useNow'
import { orgTeams } from '../agents/orgTeams'
import { openKnows } from '../focused/knows/KnowsSheet'
import { OrgTeamView } from './OrgTeamView'
import { PersonRow } from './PersonRow'
import { FOCUSED_PLACES } from './projectPlaces'
import type { SidebarParts } from './Sidebar'
import { RenameItem, SidebarRow } from './SidebarRow'

/** With so many teams, those where nothing happens are folded. */
const MANY_TEAMS = 7

/** The business in the Focused view: its manager, its checker, and its teams with their people. */
export const OrgChart = (parts: SidebarParts) => {
  const { office, lead } = parts
  useNow() // How people stand is told in words that depend on the time.
  // The number of teams decides for all of them at once: with 6, foldsQuiet is false and each
  // starts open; with 7 it is true, and OrgTeamView folds the quiet ones.
  const teams = orgTeams(office.agents, office.areas)
  return (
    <>
      {lead && <ManagerRow parts={parts} manager={lead} />}
      <CheckerRow {...parts} />
      {teams.length > 0 && (
        <div data-tour="team">
          {teams.map(team => (
            <OrgTeamView key={team.key} parts={parts} team={team} foldsQuiet={teams.length >= MANY_TEAMS} />
          ))}
        </div>
      )}
    </>
  )
}

const ManagerRow = ({ parts, manager }: { readonly parts: SidebarParts; readonly manager: AgentInfo }) => {
  // The manager's row opens the home place, not a chat, so it counts as current in both cases: on
  // home, and in a chat whose agent is the manager.
  const { project, view, current, onView } = parts
  return (
    <PersonRow
      parts={parts}
      agent={manager}
      size={28}
      line={MANAGER.role}
      current={view === 'home' || (view === 'chat' && current === manager.id)}
      tour="home"
      longestName={LONGEST_MANAGER_NAME}
      onOpen={() => onView('home')}
      menu={
        <>
          <RenameItem />

          <MenuItem onClick={() => openKnows({ kind: 'business' })}>
            What {manager.name} knows about {project.name}
          </MenuItem>
        </>
      }
    />
  )
}

/** Old businesses have a checker without a name of its own, which doesn't show. */
const CheckerRow = (parts: SidebarParts) => {
  const { office, view, onView } = parts
  const checker = office.agents.find(isOwnReviewer)
  // No checker and one still called exactly "Reviewer" both give no row. The row gets no menu, so
  // SidebarRow shows neither its More button nor a rename entry for the checker.
  if (!checker || checker.name === 'Reviewer') return null
  // Only whether there is a line matters, not its words. SidebarRow hides the visible words from
  // screen readers once spoken is set, so the checking has to be told again in that text.
  const checks = reviewLine(checker.id, office) !== undefined
  return (
    <SidebarRow
      {...parts}
      agent={checker}
      size={22}
      line={CHECKER_ROLE}
      spoken={`${checker.name}, ${CHECKER_ROLE}${checks ? ', checking a job' : ''}`}
      current={view === 'checker'}
      tags={checks && <span className="small">Checking</span>}
      marks={checks && <Dot tone="busy" />}
      onOpen={() => onView('checker')}
    />
  )
}

/** Below the org chart, always in sight: the way to more people, and what else the business has. */
export const OrgFoot = ({ office, lead, view, onTalk, onView, onSelectAgent, act }: SidebarParts) => {
  // Areas that are undefined and an empty list count the same: no teams yet, so the button offers
  // a first hire instead of a team.
  const hasTeams = office.areas !== undefined && office.areas.length > 0
  const grow = (): void => {
    // The button is disabled without a lead; this check also lets the type checker accept lead.id
    // below.
    if (!lead) return
    // This only begins the sentence in the lead's chat and leaves the owner to finish it, whereas
    // the hire request below is complete and is sent at once.
    if (hasTeams) return onTalk("I'd like a new team for: ")
    // The request starts a new topic, so it doesn't continue what was being talked about; then the
    // lead's chat is opened to show it.
    act({ type: 'send', agentId: lead.id, text: ONE_HIRE, newTopic: true })
    onSelectAgent(lead.id)
  }
  return (
    <div className="sidebar-pinned">
      <button type="button" className="place" disabled={!lead} onClick={grow}>
        <Icon name="plus" />
        <span className="clip">{hasTeams ? 'Add a team' : 'Hire someone'}</span>
      </button>
      <hr />
      {FOCUSED_PLACES.map(({ id, label, icon }) => (
        <button
          key={id}
          type="button"
          className="place"
          aria-current={view === id ? 'page' : undefined}
          data-tour={id}
          onClick={() => onView(id)}
        >
          <Icon name={icon} />
          <span className="clip">{label}</span>
        </button>
      ))}
    </div>
  )
}

/**
 * It may stand below OrgFoot because it is read on a click, long after the module has been
 * evaluated.
 */
const ONE_HIRE =
  "Please suggest one hire for this business: the one person who would help most right now, and why. I'll say yes or no."
