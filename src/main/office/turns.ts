/** An agent's turns, from the queue to what follows each of them. */
import { recommendationMethods } from './agents/recommendation'
import { chargingMethods } from './spend/charging'
import { checksMethods } from './tasks/checks'
import { briefingMethods } from './turns/briefing'
import { claudeTurnMethods } from './turns/claude/claudeTurn'
import { runEndMethods } from './turns/claude/runEnd'
import { streamMethods } from './turns/claude/stream'
import { queueMethods } from './turns/queue'
import { routingMethods } from './turns/routing'
import { runItemMethods } from './turns/runItem'
import { userMessagesMethods } from './turns/userMessages'

/**
 * Gathers the groups of turn methods into one object by spreading them in order. Where two groups
 * have a method of the same name, the later group silently replaces the earlier one's, so names
 * have to stay distinct across all of them.
 */
export const turnsMethods = {
  ...userMessagesMethods,
  ...queueMethods,
  ...routingMethods,
  ...runItemMethods,
  ...briefingMethods,
  ...claudeTurnMethods,
  ...streamMethods,
  ...runEndMethods,
  ...recommendationMethods,
  ...chargingMethods,
  ...checksMethods,
}
