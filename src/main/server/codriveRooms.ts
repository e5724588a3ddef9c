/** A lent agent's room: its owner's computer streams the agent's chat, and the driver's lines come back. */
import { setTimeout as wait } from 'node:timers/promises'
import { isListOf, isRecord, isText, withSound, withTexts } from '../../shared/basics/shapes'
import type { DriveEvent, DriveGrant } from '../../shared/server/teamServer'
import { isChatMessage } from '../files/project/messageLog'
import { db, fail, isRefused } from './client'
import { watchNewRows } from './live'
import { enterRoom, type Room } from './rooms'

export type DriveHost = { readonly send: (event: DriveEvent) => void; readonly stop: () => void }

type Host = {
  readonly onInput: (text: string) => void
  /** Someone came in who knows nothing yet. */
  readonly onHello: () => void
  /** Whether the agent was lent from this computer. */
  readonly isLentHere: () => boolean
}

type InputRow = {
  readonly id: string
  readonly body: string
  readonly created_at: string
  readonly handled_at: string | null
}

/** The driver waits a little longer than that. */
const HANDLED_WITHIN_MS = 6000

/** Whether a computer of the owner's took it in time. */
const isHandled = ({ created_at: at, handled_at: handled }: InputRow): boolean =>
  handled !== null && Date.parse(handled) - Date.parse(at) < HANDLED_WITHIN_MS

/** How long another computer of the owner's gets to answer first. */
const ASK_MS = 500
const STAND_BY_MS = 1500

/**
 * The owner may have the project open on several computers, each with its own chat. One of them leads: the driver sees
 * its chat, and it takes the lines. That is the one from which the agent was lent, and another only once it is silent.
 */
export const hostDrive = (
  { id, expiresAt }: DriveGrant,
  { onInput, onHello, isLentHere }: Host,
): DriveHost => {
  let room: Room | undefined
  let leads = false
  let heard = 0
  let last = Promise.resolve()

  const lead = (): void => {
    leads = true
    onHello()
  }
  /** Two that stand by don't begin at the same moment, nor before the one that lent the agent. */
  const standBy = (ms: number): Promise<void> => wait(isLentHere() ? ms : ms * (1.5 + Math.random()))
  const leadIfSilent = async (ms: number): Promise<void> => {
    const before = heard
    await standBy(ms)
    if (!leads && heard === before) lead()
  }
  const enter = (): void => {
    leads = false
    room?.say('hello', {})
    void leadIfSilent(isLentHere() ? ASK_MS : STAND_BY_MS)
  }
  const answer = (): void => {
    if (leads) onHello()
    else void leadIfSilent(STAND_BY_MS)
  }
  const hearOther = (said: { readonly type?: unknown }): void => {
    heard += 1
    leads = false
    if (said.type === 'ended') answer()
  }
  const take = async (row: InputRow): Promise<void> => {
    if (!leads) await standBy(STAND_BY_MS)
    if (Date.now() > expiresAt || row.handled_at || !(await claimInput(row.id))) return
    if (!leads) lead()
    onInput(row.body)
  }

  const endInputs = watchNewRows<InputRow>({
    name: `drive-in:${id}`,
    table: 'drive_inputs',
    filter: `grant_id=eq.${id}`,
    onRow: row => {
      // One after another, in the order in which they were written.
      last = last
        .then(() => take(row))
        .catch((error: unknown) => console.error("Couldn't take a line", error))
    },
    // Once lines are heard, the driver may know that the agent is there.
    onLive: () => {
      const hear = { hello: answer, event: hearOther }
      room ??= enterRoom(`drive:${id}`, { hear, onLive: enter })
    },
  })
  return {
    send: event => {
      if (leads) room?.say('event', event)
    },
    stop: () => {
      endInputs()
      room?.leave()
    },
  }
}

/**
 * Whether the line is this computer's to run: the owner may have the project open on another one too, and after a sleep
 * lines arrive that the driver has given up.
 */
const claimInput = async (id: string): Promise<boolean> => {
  const client = await db()
  const { data, error } = await client
    .from('drive_inputs')
    .update({ handled_at: 'now' }) // By the server's clock, as the line's own time.
    .eq('id', id)
    .is('handled_at', null)
    .select()
    .overrideTypes<InputRow[], { merge: false }>()
  fail(error)
  return data?.some(isHandled) ?? false
}

/** Watches a teammate's agent until it is left. Each time one is in, the owner's computer sends all of it again. */
export const joinDrive = (grantId: string, onEvent: (event: DriveEvent) => void): (() => void) => {
  const room = enterRoom(`drive:${grantId}`, {
    hear: {
      event: said => {
        if (isDriveEvent(said)) onEvent(said)
      },
    },
    onLive: () => room.say('hello', {}),
  })
  return room.leave
}

/**
 * Sends a line to the agent, and waits until the owner's computer has taken it: what it doesn't hear at once is never
 * run, so the driver has to know.
 */
export const sendDriveInput = async (grantId: string, text: string): Promise<void> => {
  const client = await db()
  const written = { grant_id: grantId, body: text }
  const { data, error } = await client.from('drive_inputs').insert(written).select().single<InputRow>()
  if (error && isRefused(error)) throw new Error('Your access has ended.')
  fail(error)
  for (const pause of LOOK_AFTER_MS) {
    await wait(pause)
    const line = await client.from('drive_inputs').select().eq('id', data?.id).maybeSingle<InputRow>()
    if (line.data && isHandled(line.data)) return
  }
  throw new Error("Nobody took your message. The owner's app has to be open, and online.")
}

/** Another of the owner's computers may have to stand in first. */
const LOOK_AFTER_MS = [100, 400, 1000, 2000, 3000]

/** Whether it can be shown. It comes from another person's computer, perhaps from a newer version. */
const isDriveEvent = (said: unknown): said is DriveEvent => {
  if (!isRecord(said)) return false
  switch (said.type) {
    case 'snapshot':
      return isAgent(said.agent) && isListOf(isChatMessage, said.messages)
    case 'message':
    case 'message_update':
      return isChatMessage(said.message)
    case 'agent':
      return isAgent(said.agent)
    case 'delta':
      return isText(said.text)
    case 'ended':
      return isText(said.reason)
    default:
      return said.type === 'delta_clear'
  }
}

const isAgent = (agent: unknown): boolean =>
  withTexts('id', 'name', 'status')(agent) && withSound({ icon: isText, color: isText })(agent)
