/** An agent's turns, from the queue to what follows each of them. The only room that starts an agent's program. */
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { QueueItem, TurnResult } from '../agents/liveAgent'
import type { Room } from '../methods'
import { acpPermissionMethods } from './acp/acpPermission'
import { acpSessionMethods } from './acp/acpSession'
import { acpSettingsMethods } from './acp/acpSettings'
import { acpTurnMethods } from './acp/acpTurn'
import { acpUpdatesMethods } from './acp/acpUpdates'
import { appTurnsMethods } from './appTurns'
import { briefingMethods } from './briefing'
import { backgroundMethods } from './claude/background'
import { claudeTurnMethods } from './claude/claudeTurn'
import { runEndMethods } from './claude/runEnd'
import { streamMethods } from './claude/stream'
import { conversationsMethods } from './conversations'
import { lostFolderMethods } from './lostFolder'
import { queueMethods } from './queue'
import { queueControlMethods } from './queueControl'
import { routingMethods } from './routing'
import { runItemMethods } from './runItem'
import { type Unreached, unreachedMethods } from './unreached'
import { userMessagesMethods } from './userMessages'

class TurnsFields {
  /** How long a turn waits for its commands in the background once its agent has more to do. */
  hurriedWaitMs = 60_000
  /** Gets the reply of a turn that the app itself asked for. */
  readonly turnDone = new WeakMap<QueueItem, (result: TurnResult) => void>()
  /** Whether an agent was running when "busy" was last announced. */
  wasBusy = false
  /** The plans that can't be used, by their runtime, and when to try each again. */
  readonly unusablePlans = new Map<string, Timestamp>()
  /** What waits for the project's folder to be there. */
  readonly afterFolder = new Map<string, () => unknown>()
  /** The services that don't answer, by their runtime. */
  readonly unreached = new Map<string, Unreached>()
  /** Tasks that have left every plan there is, and until when they wait. */
  readonly strandedUntil = new Map<string, Timestamp>()
  /** When the queues that wait for a plan go on, and how many plans there were when that was last looked at. */
  wakeTime: Timestamp | undefined
  knownPlans = 0
  /** Tasks whose plan has run out once for a test. */
  readonly testLimited = new Set<string>()
  /** The models that each plan refused here. */
  readonly refusedModels = new Map<string, ReadonlySet<string>>()
}

export const turnsRoom = {
  methods: [
    acpPermissionMethods,
    acpSessionMethods,
    acpSettingsMethods,
    acpTurnMethods,
    acpUpdatesMethods,
    backgroundMethods,
    appTurnsMethods,
    briefingMethods,
    claudeTurnMethods,
    conversationsMethods,
    runEndMethods,
    streamMethods,
    lostFolderMethods,
    queueMethods,
    queueControlMethods,
    routingMethods,
    runItemMethods,
    unreachedMethods,
    userMessagesMethods,
  ],
  fields: () => new TurnsFields(),
} as const satisfies Room
