/** Which cards run, and when: sprints, claims on files, revisions. */
import type { CardTexts } from '../../../shared/board/cardEdits'
import type { Room } from '../methods'
import { askConsolidate, askEditJudge, askOr, askSplit } from '../turns/oneShotCalls'
import { cardPlansMethods } from './cardPlans'
import { cardPlanSession, plannerWithoutModel } from './cardPlanSession'
import { claimsMethods } from './claims'
import { optimizeMethods } from './optimize'
import { plannerSessionMethods } from './plannerSession'
import { regroupingMethods } from './regrouping'
import { revisionsMethods } from './revisions'
import { schedulingMethods } from './scheduling'
import { sprintPlansMethods } from './sprintPlans'
import { sprintPumpMethods } from './sprintPump'
import { sprintsMethods } from './sprints'

class PlanningFields {
  /** How many steps are at each card that seems to stand still: it is handed to a reviewer, or answered for the person. */
  readonly settling = new Map<string, number>()
  splitAsk = askOr('FAKE_SPLIT', askSplit)
  editAsk = askOr('FAKE_EDIT_JUDGE', askEditJudge)
  consolidateAsk = askOr('FAKE_CONSOLIDATE', askConsolidate)
  cardPlanAsk = process.env.FAKE_CARD_PLAN ? plannerWithoutModel : cardPlanSession

  /** The cards that wait for a planner, first in first out, and those that have one. */
  readonly cardPlanLine = new Map<string, { readonly skipCheck: boolean }>()
  readonly cardsBeingPlanned = new Set<string>()
  /** Ends their planners when the project closes. */
  readonly cardPlansEnd = new AbortController()
  /** What the finished cards said before, whose edits a model judges now. */
  readonly editsInCheck = new Map<string, CardTexts>()
  /** The text that the agents' list of claims was last given. */
  claimsWritten = ''
  /** What that file looked like right afterwards. */
  claimsMark: string | undefined
}

export const planningRoom = {
  methods: [
    cardPlansMethods,
    claimsMethods,
    optimizeMethods,
    plannerSessionMethods,
    regroupingMethods,
    revisionsMethods,
    schedulingMethods,
    sprintPlansMethods,
    sprintPumpMethods,
    sprintsMethods,
  ],
  fields: () => new PlanningFields(),
} as const satisfies Room
