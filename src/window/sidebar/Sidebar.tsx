/*
 * Puts the sidebar together and holds the state its parts share. SidebarView finds the lead, the
 * typing state, the open dialog and the line at the foot, adds them to its props as SidebarParts,
 * and hands these to either Rail or WholeSidebar and to the dialogs. WholeSidebar then chooses by
 * view between places with team and inbox, and the org chart with its foot. Changes travel back up
 * through callbacks such as onView, onSelectAgent and act.
 */
import type { ReactNode } from 'react'
import { useEffect, useState } from 'react'
import type { AgentInfo } from '../../shared/agents/agents'
import type { Project } from '../../shared/app/projects'
import type { OfficeAction } from '../../shared/channels/actions'
import { Recommendations } from '../agents/proposals/Recommendations'
import type { OfficeState } from '../app/state/officeState'
import type { Place } from '../app/places/places'
import { memoOnOffice } from '../app/state/stable'
import type { Typing } from '../app/state/streaming'
import { useTyping } from '../app/state/streaming'
import { useView } from '../app/view'
import { LibraryUpdates } from '../server/library/LibraryUpdates'
import { withCombo } from '../settings/keys'
import { useCombos } from '../settings/useCombos'
import { Button } from '../ui/buttons/Button'
import { Toast } from '../ui/overlays/Toast'
import { TaskInbox } from './inbox/TaskInbox'
import { IncomingHandoffs } from './IncomingHandoffs'
import { OrgChart, OrgFoot } from './OrgChart'
import { PlaceList } from './PlaceList'
import { ProjectMenu } from './ProjectMenu'
import { Rail } from './Rail'
import { SidebarDialogs, useSidebarDialog } from './SidebarDialogs'
import type { OpenSidebarDialog } from './SidebarDialogs'
import { SidebarEdge } from './SidebarEdge'
import { TeamList } from './TeamList'
import './Sidebar.css'

/**
 * What comes from outside the sidebar. The office state is read-only here; parts ask for changes
 * through act or the other callbacks.
 */
export type SidebarProps = {
  readonly collapsed: boolean
  readonly onToggleCollapse: () => void
  /** In pixels. */
  readonly width: number
  /**
   * Called with widths during a drag, while onResizeEnd gets the width at its end. Both go on to
   * SidebarEdge unchanged.
   */
  readonly onResize: (width: number) => void
  readonly onResizeEnd: (width: number) => void
  readonly project: Project
  readonly office: OfficeState
  /** The agent whose chat the project shows. */
  readonly current: string | undefined
  readonly view: Place
  readonly onView: (place: Place) => void
  readonly hasTeamChat: boolean
  readonly onSelectAgent: (agentId: string) => void
  readonly onHome: () => void
  /** Opens the lead's chat with a line to begin with. */
  readonly onTalk: (line: string) => void
  readonly act: (action: OfficeAction) => void
  /**
   * Both forms of the sidebar draw the profile with this function: Rail asks for the compact one,
   * WholeSidebar leaves compact out.
   */
  readonly profile: (as: { readonly compact?: boolean; readonly onProjectSettings: () => void }) => ReactNode
}

/** What every part of the sidebar works with. */
export type SidebarParts = SidebarProps & {
  /**
   * The first agent marked as orchestrator. It can be undefined, so each part has to cope without
   * a lead.
   */
  readonly lead: AgentInfo | undefined
  readonly typing: Typing
  readonly openDialog: OpenSidebarDialog
  /** Says something in a line at the foot, for a moment. */
  readonly say: (text: string) => void
}

const SidebarView = (props: SidebarProps) => {
  const { project, office, collapsed } = props
  const typing = useTyping(project.id)
  // The dialog and the said line are held above the choice between Rail and WholeSidebar, so
  // collapsing the sidebar neither closes an open dialog nor loses its state here.
  const [dialog, openDialog] = useSidebarDialog()
  const [said, say] = useSaid()
  const lead = office.agents.find(({ orchestrator }) => orchestrator)
  const parts: SidebarParts = { ...props, lead, typing, openDialog, say }
  return (
    <>
      {collapsed ? <Rail {...parts} /> : <WholeSidebar {...parts} said={said} />}
      <SidebarDialogs {...parts} dialog={dialog} />
    </>
  )
}

/** The open project: its places and its team. */
export const Sidebar = memoOnOffice(SidebarView)

/** How long a line at the foot stays, in milliseconds. */
const SAID_MS = 4000

/**
 * Gives the line to show, or undefined, and the function that sets it. A new line replaces the one
 * before; there is no queue.
 */
const useSaid = (): readonly [text: string | undefined, say: (text: string) => void] => {
  // The text is wrapped in an object so that saying the same words twice is still a change. Said
  // at 0 ms and again at 3000 ms, the line goes at 7000 ms; with a bare string the effect wouldn't
  // run again and it would go at 4000 ms.
  const [said, setSaid] = useState<{ readonly text: string }>()
  useEffect(() => {
    if (!said) return
    const timer = setTimeout(() => setSaid(undefined), SAID_MS)
    // Runs before the next line's effect and on unmounting, so an old timer can't wipe a newer
    // line early.
    return () => clearTimeout(timer)
  }, [said])
  return [said?.text, text => setSaid({ text })]
}

/**
 * The said line is taken out of the props here, so what is spread on to the parts is just
 * SidebarParts.
 */
const WholeSidebar = ({ said, ...parts }: SidebarParts & { readonly said: string | undefined }) => {
  // The project's id is in the keys of TeamList and TaskInbox, so opening another project mounts
  // them anew and no state is carried over from the last one.
  const { project, office, width, act, lead, openDialog } = parts
  const view = useView()
  const combos = useCombos()
  // Of several open proposals by the lead, only the last in the list is suggested; those already
  // decided, from other agents or not meant for the sidebar are passed over. Without a lead the
  // result isn't used, as Recommendations needs one.
  const suggested = office.proposals.findLast(
    ({ inSidebar, status, fromId }) => inSidebar && status === 'proposed' && fromId === lead?.id,
  )
  return (
    <nav className="sidebar" aria-label={project.name} style={{ width }}>
      <div className="sidebar-top">
        {view === 'developer' && (
          <Button
            kind="quiet"
            size="small"
            icon="home"
            tip={withCombo('All projects', combos.get('home'))}
            onClick={parts.onHome}
          >
            Home
          </Button>
        )}
        <Button
          size="small"
          icon="sidebar"
          label="Collapse sidebar"
          tip={withCombo('Collapse sidebar', combos.get('toggleSidebar'))}
          onClick={parts.onToggleCollapse}
        />
      </div>
      <ProjectMenu {...parts} />
      <div className="sidebar-list">
        <IncomingHandoffs {...parts} />
        {view === 'developer' ? (
          <>
            <PlaceList {...parts} />
            <TeamList key={`team:${project.id}`} {...parts} />
            <TaskInbox key={`inbox:${project.id}`} office={office} act={act} />
          </>
        ) : (
          <OrgChart {...parts} />
        )}
        {lead && <Recommendations lead={lead} proposal={suggested} act={act} />}
        <LibraryUpdates project={project} />
      </div>
      {view === 'simple' && <OrgFoot {...parts} />}
      {said && <Toast className="sidebar-said">{said}</Toast>}
      <div className="sidebar-foot">
        {parts.profile({ onProjectSettings: () => openDialog({ kind: 'project' }) })}
      </div>
      <SidebarEdge {...parts} />
    </nav>
  )
}
