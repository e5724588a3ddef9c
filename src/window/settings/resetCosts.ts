import type { UsageSummary } from '../../shared/channels/dev'
import { api } from '../app/api'

const QUESTION = `Reset costs?

This zeroes agents' and tasks' costs, daily spend, card dollars, sprint spend and burndown, and this usage log, in every project on this Mac. The team server's ledger and usage aren't touched.`

/** Sets all recorded costs to zero, if the person means it, and gives what is measured since. */
export const resetCosts = async (): Promise<UsageSummary | null> =>
  window.confirm(QUESTION) ? api.devResetCosts() : null
