/** The Autopilot run, from its planning to its end. It starts cards, and never a turn. */
import type { Room } from '../../methods'
import { askDecide, askOr } from '../../turns/oneShotCalls'
import { checkpointsMethods } from './checkpoints'
import { decidingMethods } from './deciding'
import { fixesMethods } from './fixes'
import { motionMethods } from './motion'
import { pausesMethods } from './pauses'
import { planAnswersMethods } from './planAnswers'
import { type Planning, planningMethods } from './planning'
import { pumpMethods } from './pump'
import { replansMethods } from './replans'
import { retriesMethods } from './retries'
import { runEndMethods } from './runEnd'
import { runPullMethods } from './runPull'
import { runRecordMethods } from './runRecord'
import { runStartMethods } from './runStart'
import { skipsMethods } from './skips'

class AutopilotFields {
  /** Whether the run's cards are being started. */
  pumping = false
  /** The planning or update under way. Whatever another one still brings counts for nothing. */
  planner: Planning | undefined
  /** The re-checks under way, by the card whose approach changed. */
  readonly rechecks = new Map<string, Planning>()
  /** The cards whose review waits for a higher cap, or for the run's end. */
  readonly reviewsAtCap = new Set<string>()
  /** The latest request for a draft's splits. */
  splitting: symbol | undefined
  /** What the run's new cards were last worked out from. */
  newCardsFrom: readonly unknown[] = []
  decideAsk = askOr('FAKE_DECIDE', askDecide)
}

export const autopilotRoom = {
  methods: [
    checkpointsMethods,
    decidingMethods,
    fixesMethods,
    motionMethods,
    pausesMethods,
    planAnswersMethods,
    planningMethods,
    pumpMethods,
    replansMethods,
    retriesMethods,
    runEndMethods,
    runPullMethods,
    runRecordMethods,
    runStartMethods,
    skipsMethods,
  ],
  fields: () => new AutopilotFields(),
} as const satisfies Room
