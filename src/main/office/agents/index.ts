/** Who is on the team, and who reports to whom. Nothing here runs a turn; it asks the queue. */
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { Room } from '../methods'
import { gettingStartedMethods } from './gettingStarted'
import { handoffsMethods } from './handoffs'
import { hiringMethods } from './hiring'
import { kickoffMethods } from './kickoff'
import { leadsMethods } from './leads'
import { proposalsMethods } from './proposals'
import { recommendationMethods } from './recommendation'
import { startAnswersMethods } from './startAnswers'
import { keptTeamMethods } from './keptTeam'
import { teamMethods } from './team'
import { theirHiresMethods } from './theirHires'

class AgentsFields {
  /** Goes up with every change of the team, so that a lead hears of each once. */
  rosterVersion = 0
  /** New hires whose starter pack is being written, and since when. */
  readonly startPending = new Map<string, Timestamp>()
  /** The jobs of which their hire's chat has said that they wait for its start, and how. */
  readonly startWaitNoted = new Map<string, string>()
  /** The handoffs whose branch the project is switching to. */
  readonly pickingUp = new Set<string>()
}

export const agentsRoom = {
  methods: [
    gettingStartedMethods,
    handoffsMethods,
    hiringMethods,
    keptTeamMethods,
    kickoffMethods,
    leadsMethods,
    proposalsMethods,
    recommendationMethods,
    startAnswersMethods,
    teamMethods,
    theirHiresMethods,
  ],
  fields: () => new AgentsFields(),
} as const satisfies Room
