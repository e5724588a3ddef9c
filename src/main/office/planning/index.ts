/** Which cards run, and when: sprints, claims on files, revisions. */
import type { Room } from '../methods'
import { askDecide } from '../pending'
import { askEditJudge, askOr, askSplit } from '../turns/oneShotCalls'
import { claimsMethods } from './claims'
import { plannerSessionMethods } from './plannerSession'
import { revisionsMethods } from './revisions'
import { schedulingMethods } from './scheduling'
import { sprintPumpMethods } from './sprintPump'
import { sprintsMethods } from './sprints'

class PlanningFields {
  /** Whether cards are being started. */
  pumping = false
  /** The cards that seem to stand still for a moment: they are handed to a reviewer, or answered for the person. */
  readonly settling = new Set<string>()
  decideAsk = askOr('FAKE_DECIDE', askDecide)
  splitAsk = askOr('FAKE_SPLIT', askSplit)
  editAsk = askOr('FAKE_EDIT_JUDGE', askEditJudge)
}

export const planningRoom = {
  methods: [
    claimsMethods,
    plannerSessionMethods,
    revisionsMethods,
    schedulingMethods,
    sprintPumpMethods,
    sprintsMethods,
  ],
  fields: () => new PlanningFields(),
} as const satisfies Room
