/** What turns cost, and what stops them for it: budgets, usage limits and the model ladder. */
import type { ModelFamily } from '../../../shared/accounts/ladder'
import { today } from '../../../shared/basics/localDay'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { Room } from '../methods'
import { chargingMethods } from './charging'
import { escalationMethods } from './escalation'
import { outcomeLinesMethods } from './outcomeLines'
import { spendMethods } from './spend'
import { usageLimitsMethods } from './usageLimits'

class SpendFields {
  /** The plans, by their runtime, and the models that are used up, and until when. */
  readonly limitUntil = new Map<string, Timestamp>()
  readonly modelLimitUntil = new Map<ModelFamily, Timestamp>()
  /** The team's caps that were warned about. */
  readonly warned = new Set<string>()
  /** The day whose spending the window shows. */
  spendDay = today()
}

export const spendRoom = {
  methods: [chargingMethods, escalationMethods, outcomeLinesMethods, spendMethods, usageLimitsMethods],
  fields: () => new SpendFields(),
} as const satisfies Room
