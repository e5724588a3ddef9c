/** Which cards run, and when: sprints, claims on files, revisions. */
import type { Room } from '../methods'
import { askDecide } from '../pending'
import { askEditJudge, askOr, askSplit } from '../turns/oneShotCalls'
import { claimsMethods } from './claims'
import { plannerSessionMethods } from './plannerSession'
import { revisionsMethods } from './revisions'

class PlanningFields {
  /** Whether cards are being started. */
  pumping = false
  decideAsk = askOr('FAKE_DECIDE', askDecide)
  splitAsk = askOr('FAKE_SPLIT', askSplit)
  editAsk = askOr('FAKE_EDIT_JUDGE', askEditJudge)
}

export const planningRoom = {
  methods: [claimsMethods, plannerSessionMethods, revisionsMethods],
  fields: () => new PlanningFields(),
} as const satisfies Room
