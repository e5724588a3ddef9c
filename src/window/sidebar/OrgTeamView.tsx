/*
 * Shows one team as a heading that folds, with a row for each hire beneath it. How the hires
 * stand, worked out with standingOf, decides both whether the team starts open and which mark its
 * folded heading bears. A click on the heading stores the owner's choice per project and team key
 * through useTeamFold, and from then on that choice wins. An open team without hires shows the
 * lead as covering, if there is a lead.
 */
import type { AgentInfo } from '../../shared/agents/agents'
import { roleOf } from '../../shared/agents/roleOf'
import { sum } from '../../shared/basics/lists'
import { dotted } from '../../shared/basics/words'
import { withEntry } from '../app/state/idRecord'
import { Count } from '../ui/signs/Count'
import type { DotTone } from '../ui/signs/Dot'
import { Dot } from '../ui/signs/Dot'
import { Icon } from '../ui/signs/Icon'
import { MenuItem, MenuLine } from '../ui/overlays/Menu'
import { Avatar } from '../agents/Avatar'
import type { OrgTeam } from '../agents/orgTeams'
import { openKnows } from '../focused/knows/KnowsSheet'
import { letGo, TrustItem } from '../focused/people/hireMenu'
import { PersonRow, standingOf } from './PersonRow'
import type { SidebarParts } from './Sidebar'
import { RenameItem } from './SidebarRow'
import { useTeamFold } from './useTeamFold'
import './OrgTeamView.css'

type OrgTeamViewProps = {
  readonly parts: SidebarParts
  readonly team: OrgTeam
  /** A team where nothing happens starts folded. */
  readonly foldsQuiet: boolean
}

/** A team and its people. Folded, it says in a mark how they stand. */
export const OrgTeamView = ({ parts, team, foldsQuiet }: OrgTeamViewProps) => {
  const { key, name, hires } = team
  const { project, lead, view, current } = parts
  const [fold, changeFold] = useTeamFold(project.id)
  // Worked out anew on each render, since the marks and the default fold must follow the office
  // state.
  const standings = hires.map(hire => standingOf(parts, hire))
  // Two hires with 2 and 1 things waiting give 3. A sum above 0 means that some hire has the
  // "needs" dot, so tone is set and the number of hires never stands beside this one.
  const needs = sum(standings.map(({ needs }) => needs))
  // The search runs through TONES, not through the hires, so the order there decides: with a busy
  // hire first and one who needs the owner second, the result is still "needs".
  const tone = TONES.find(([wanted]) => standings.some(({ dot }) => dot === wanted))
  const showsChat = view === 'chat' && hires.some(({ id }) => id === current)
  // A stored choice wins, even a stored false while someone needs the owner, because ?? passes
  // over only null and undefined. Without one, the default is worked out each time: with
  // foldsQuiet, no tone and the chat elsewhere, it is false. When a hire then starts to work, tone
  // is set and the team opens by itself. A click stores the opposite of what is shown now, which
  // ends this following.
  const open = fold.open[key] ?? (!foldsQuiet || tone !== undefined || showsChat)
  // Names go into the heading's tip, so a folded team still tells who is in it.
  const names = hires.map(hire => hire.name).join(', ')
  return (
    <section>
      <button
        type="button"
        className="org-team"
        aria-expanded={open}
        data-tip={dotted(name, names)}
        onClick={() => changeFold(now => ({ ...now, open: withEntry(now.open, key, !open) }))}
      >
        <Icon name="chevron-right" size={12} />
        <span className="clip">{name}</span>
        {!open && needs > 0 && <Count>{needs}</Count>}
        {!open && tone && <Dot tone={tone[0]} label={tone[1]} />}
        {!open && !tone && hires.length > 0 && <Count>{hires.length}</Count>}
      </button>
      {open && hires.map(hire => <HireRow key={hire.id} parts={parts} team={team} hire={hire} />)}
      {open && !hires.length && lead && (
        <p className="org-covering">
          <Avatar agent={lead} size={20} />
          <span className="clip">{lead.name} is covering</span>
        </p>
      )}
    </section>
  )
}

/** What a folded team tells of its people, most pressing first. */
const TONES: readonly (readonly [DotTone, string])[] = [
  ['needs', 'Needs you'],
  ['busy', 'Working'],
]

type HireRowProps = Pick<OrgTeamViewProps, 'parts' | 'team'> & { readonly hire: AgentInfo }

const HireRow = ({ parts, team, hire }: HireRowProps) => {
  const { project, office, view, current, act, onSelectAgent, onView } = parts
  // The lead of the team gets a tag and no "Make team lead" entry. That entry also needs
  // team.area, so a group without an area never offers it.
  const leads = team.leadId === hire.id
  // Handed to letGo, so that the project doesn't go on showing the chat of someone who has left.
  // If another agent is the current one, the view stays as it is.
  const leave = (): void => {
    if (current === hire.id) onView('home')
  }
  return (
    <PersonRow
      parts={parts}
      agent={hire}
      size={22}
      line={roleOf(hire)}
      tag={leads ? 'Team lead' : undefined}
      current={view === 'chat' && current === hire.id}
      onOpen={() => onSelectAgent(hire.id)}
      menu={
        <>
          <RenameItem />

          <MenuItem onClick={() => openKnows({ kind: 'hire', id: hire.id })}>What {hire.name} knows</MenuItem>
          <TrustItem agent={hire} act={act} />
          {team.area && !leads && (
            <MenuItem onClick={() => act({ type: 'area_lead', agentId: hire.id })}>Make team lead</MenuItem>
          )}

          <MenuLine />
          <MenuItem danger onClick={() => void letGo(project.id, office, hire, leave)}>
            Let go
          </MenuItem>
        </>
      }
    />
  )
}
