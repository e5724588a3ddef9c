/** The channels of what model calls cost, and of the switches for developing the app. */
import { isRecord } from '../../shared/basics/shapes'
import { devFlags, setDevFlags } from '../accounts/devFlags'
import { callsOf, resetUsage, usageSummary } from '../accounts/usageLog'
import { offices } from '../app/state'
import { handle } from './channels'

/**
 * Reports what model calls cost and switches the developer flags, passing each change on to the
 * offices that are open.
 */
export const registerDev = (): void => {
  handle('costs:records', callsOf)
  handle('dev:usage', usageSummary)
  handle('dev:flags', devFlags)

  handle('dev:set-flags', patch => {
    if (!isRecord(patch)) throw new Error("These flags can't be saved.")
    const flags = setDevFlags(patch)
    // The flags are set before this loop, so snapshots go out under the new ones. Work resumes
    // only when unlimitedUsage is on in the result.
    for (const office of offices.values()) {
      office.emitSnapshot()
      if (flags.unlimitedUsage) office.resumeAfterBudget()
    }
    return flags
  })

  handle('dev:reset-costs', () => {
    for (const office of offices.values()) office.resetCosts()
    resetUsage()
    // Read after both resets, so the answer shows the state they leave.
    return usageSummary()
  })
}
