/** Who is on the team, and who reports to whom. Nothing here runs a turn; it asks the queue. */
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { Room } from '../methods'
import { hiringMethods } from './hiring'
import { leadsMethods } from './leads'
import { proposalsMethods } from './proposals'
import { recommendationMethods } from './recommendation'
import { teamMethods } from './team'

class AgentsFields {
  /** Goes up with every change of the team, so that a lead hears of each once. */
  rosterVersion = 0
  /** New hires whose starter pack is being written, and since when. */
  readonly startPending = new Map<string, Timestamp>()
}

export const agentsRoom = {
  methods: [hiringMethods, leadsMethods, proposalsMethods, recommendationMethods, teamMethods],
  fields: () => new AgentsFields(),
} as const satisfies Room
