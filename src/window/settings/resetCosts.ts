import { SYSTEM } from '../../shared/app/systemWords'
import type { UsageSummary } from '../../shared/channels/dev'
import { api } from '../app/state/api'
import { askFirst } from '../ui/overlays/askFirst'

const WHAT_GOES = `This zeroes agents' and tasks' costs, daily spend, card dollars, sprint spend and burndown, and this usage log, in every project on this ${SYSTEM.computer}. The team server's ledger and usage aren't touched.`

/** Sets all recorded costs to zero, if the person means it, and gives what is measured since. */
export const resetCosts = async (): Promise<UsageSummary | null> =>
  (await askFirst({ question: 'Reset costs?', text: WHAT_GOES, deed: 'Reset costs', danger: true }))
    ? api.devResetCosts()
    : null
