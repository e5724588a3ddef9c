import { showsPane } from '../../shared/app/view'
import { BranchBadge } from '../code/branches/BranchBadge'
import { Panes } from '../code/panes/Panes'
import { PaneToolbar } from '../code/panes/PaneToolbar'
import { useCombos } from '../settings/useCombos'
import type { PaneId } from './places/panes'
import { useStable } from './state/stable'
import type { Frame } from './useFrame'

type OfFrame = { readonly frame: Frame }

/** The panes beside the page. */
export const PaneArea = ({ frame }: OfFrame) => {
  const { project, office, place, view, open, siteShown, setPane, here, openAgent } = frame
  // What they tell is of somebody on the team.
  const agent = frame.agent?.hasLeft ? frame.lead : frame.agent
  const close = useStable((id: PaneId) => setPane(id, false))
  const show = useStable((id: PaneId) => setPane(id, true))
  const leavesNoRoom = view === 'simple' && (place === 'home' || place === 'board') && !siteShown
  return (
    <Panes
      {...{ project, office, agent, open }}
      hidden={!project || leavesNoRoom}
      act={here}
      onClose={close}
      onOpenAgent={openAgent}
      onShowPane={show}
    />
  )
}

/** Turns the panes on and off, at the end of the tabs. */
export const PaneTools = ({ frame }: OfFrame) => {
  const { project, office, view, open, setPane } = frame
  const combos = useCombos()
  if (!project || view !== 'developer') return null
  return (
    <PaneToolbar
      combos={{
        overview: combos.get('paneOverview'),
        tasks: combos.get('paneTasks'),
        changes: combos.get('paneChanges'),
        editor: combos.get('paneEditor'),
        browser: combos.get('paneBrowser'),
        terminal: combos.get('paneTerminal'),
      }}
      open={open}
      shows={pane => showsPane(view, pane)}
      onToggle={pane => setPane(pane, !open.includes(pane))}
      badges={{ tasks: office?.tasks.filter(({ status }) => status === 'proposed').length ?? 0 }}
      lead={<BranchBadge projectId={project.id} onOpen={() => setPane('overview', true)} />}
    />
  )
}
