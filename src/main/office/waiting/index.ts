/** Cards that can't go on by themselves. Nothing here starts a turn; it asks the queue. */
import type { Room } from '../methods'
import { askOr, askStatus } from '../turns/oneShotCalls'
import { agentAsksMethods } from './agentAsks'
import { answersMethods } from './answers'
import { blockersMethods } from './blockers'
import type { SeenCalls } from './loops'
import { loopsMethods } from './loops'
import { needsMethods } from './needs'
import { parksMethods } from './parks'
import { turnBlocksMethods } from './turnBlocks'
import { waitRequestsMethods } from './waitRequests'
import { waitsMethods } from './waits'

class WaitingFields {
  /** By task: what its tool calls have brought so far, and how often each failed. */
  readonly seen = new Map<string, SeenCalls>()
  readonly failures = new Map<string, Map<string, number>>()
  statusAsk = askOr('FAKE_STATUS', askStatus)
}

export const waitingRoom = {
  methods: [
    agentAsksMethods,
    answersMethods,
    blockersMethods,
    loopsMethods,
    needsMethods,
    parksMethods,
    turnBlocksMethods,
    waitRequestsMethods,
    waitsMethods,
  ],
  fields: () => new WaitingFields(),
} as const satisfies Room
