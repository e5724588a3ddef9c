/*
 * Draws one button that leads to the Autopilot tab, or nothing when the run neither needs the user
 * nor waits for something else.
 */
import { needsYouBanner } from '../../../shared/planning/runLines'
import { countNeeds, runWaitsFor } from '../../../shared/planning/runWords'
import type { OfficeState } from '../../app/state/officeState'
import { classes } from '../../ui/classes'
import { Icon } from '../../ui/signs/Icon'
import { openAutopilot } from '../AutopilotLink'
import './NeedsYouBanner.css'

/** One line over the project's other places, which leads to the Autopilot tab while something holds the run up. */
export const NeedsYouBanner = ({ office }: { readonly office: OfficeState }) => {
  // Needs go first. Only at a count of 0 is runWaitsFor asked, and the count then also picks the
  // icon and the class: a warning for needs, a clock for waiting.
  const count = countNeeds(office.autopilot, office.board)
  const line = count ? needsYouBanner(count) : runWaitsFor(office.autopilot)
  if (!line) return null
  return (
    <button
      type="button"
      className={classes('run-needs-banner', !count && 'run-waits-banner')}
      data-tip="Open the Autopilot tab"
      onClick={openAutopilot}
    >
      <Icon name={count ? 'warning' : 'clock'} />
      <span className="clip">{line}</span> <span className="push">Show</span>
    </button>
  )
}
