/*
 * Shows a one-line button about the run, and shares the function that asks for the Autopilot tab.
 * boardLinkLine decides both the wording and whether there is a button, since an empty line draws
 * nothing. A click only raises a window event, so the button needs no callback from its parent.
 */
import { boardLinkLine } from '../../shared/planning/runLines'
import { raise } from '../app/appEvents'
import type { OfficeState } from '../app/state/officeState'
import { standingsOf } from '../app/state/standings'
import { classes } from '../ui/classes'
import { Icon } from '../ui/signs/Icon'
import './AutopilotLink.css'

/**
 * Kept apart from the button because the needs-you banner opens the tab in the same way.
 */
export const openAutopilot = (): void => raise('app:open-autopilot')

/** On the board: how far a run has come, and the way to its tab. */
export const AutopilotLink = ({ office }: { readonly office: OfficeState }) => {
  const { autopilot } = office
  const standings = standingsOf(office)
  const line = boardLinkLine(autopilot, office.board, standings.tasks, standings)
  if (!line) return null
  const isHeld = autopilot.status === 'paused' || autopilot.status === 'waiting'
  return (
    <button
      type="button"
      className={classes('autopilot-link', isHeld && 'autopilot-link-held')}
      data-tip="Open the Autopilot tab"
      onClick={openAutopilot}
    >
      <Icon name="autopilot" />
      <span className="clip num">{line}</span>
      <span className="autopilot-link-open push">Open</span>
    </button>
  )
}
