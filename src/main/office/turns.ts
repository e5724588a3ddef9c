/** An agent's turns, from the queue to what follows each of them. */
import { briefingMethods } from './briefing'
import { chargingMethods } from './charging'
import { checksMethods } from './checks'
import { claudeTurnMethods } from './claudeTurn'
import { queueMethods } from './queue'
import { recommendationMethods } from './recommendation'
import { routingMethods } from './routing'
import { runEndMethods } from './runEnd'
import { runItemMethods } from './runItem'
import { streamMethods } from './stream'
import { userMessagesMethods } from './userMessages'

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
