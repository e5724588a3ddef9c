import { needsYouBanner } from '../../../shared/planning/runLines'
import { countNeeds } from '../../../shared/planning/runWords'
import type { OfficeState } from '../../app/state/officeState'
import { Icon } from '../../ui/signs/Icon'
import { openAutopilot } from '../AutopilotLink'
import './NeedsYouBanner.css'

/** One line over the project's other places, which leads to the Autopilot tab while something holds the run up. */
export const NeedsYouBanner = ({ office }: { readonly office: OfficeState }) => {
  const count = countNeeds(office.autopilot, office.board)
  if (!count) return null
  return (
    <button
      type="button"
      className="run-needs-banner"
      data-tip="Open the Autopilot tab"
      onClick={openAutopilot}
    >
      <Icon name="warning" />
      <span className="clip">{needsYouBanner(count)}</span> <span className="push">Show</span>
    </button>
  )
}
