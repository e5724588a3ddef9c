/** What turns cost, and what stops them for it: budgets, usage limits and the model ladder. */
import type { ModelFamily } from '../../../shared/accounts/ladder'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { Room } from '../methods'
import { atLimitMethods } from './atLimit'
import { chargingMethods } from './charging'
import { escalationMethods } from './escalation'
import { outcomeLinesMethods } from './outcomeLines'
import { spendMethods } from './spend'
import { usageLimitsMethods } from './usageLimits'

class SpendFields {
  /** The plans, by their runtime, and the models that are used up, and until when. */
  readonly limitUntil = new Map<string, Timestamp>()
  readonly modelLimitUntil = new Map<ModelFamily, Timestamp>()
  /** The latest time that is known of, by which a clock shows that was set back. */
  clockAt: Timestamp = 0
  /** Added up once, at the first question. */
  spentInAll: number | undefined
  /** The team's caps that were warned about. */
  readonly warned = new Set<string>()
  /** What today's budget in the window goes by; nothing while no window has it. */
  shownBudget: string | undefined
}

export const spendRoom = {
  methods: [
    atLimitMethods,
    chargingMethods,
    escalationMethods,
    outcomeLinesMethods,
    spendMethods,
    usageLimitsMethods,
  ],
  fields: () => new SpendFields(),
} as const satisfies Room
