/** A lent agent's room: its owner's computer streams the agent's chat, and the driver's lines come back. */
import { setTimeout as wait } from 'node:timers/promises'
import type { DriveEvent, DriveGrant } from '../../shared/server/teamServer'
import { db, fail } from './client'
import { watchNewRows } from './live'
import { enterRoom, type Room } from './rooms'

export type DriveHost = { readonly send: (event: DriveEvent) => void; readonly stop: () => void }

type Host = {
  readonly onInput: (text: string) => void
  /** Someone came in who knows nothing yet. */
  readonly onHello: () => void
}

type InputRow = { readonly id: string; readonly body: string; readonly handled_at: string | null }

/** How long another computer of the owner's gets to answer first. */
const STAND_BY_MS = 1500

/**
 * The owner may have the project open on several computers, each with its own chat. One of them leads: the driver sees
 * its chat, and it takes the lines. The others stand by until it is silent.
 */
export const hostDrive = ({ id, expiresAt }: DriveGrant, { onInput, onHello }: Host): DriveHost => {
  let room: Room | undefined
  let leads = true
  let heard = 0
  let last = Promise.resolve()

  /** Two that stand by don't answer at the same moment. */
  const standBy = (): Promise<void> => wait(STAND_BY_MS * (1 + Math.random()))
  const answer = async (): Promise<void> => {
    if (!leads) {
      const before = heard
      await standBy()
      leads ||= heard === before
    }
    if (leads) onHello()
  }
  const hearOther = (event: DriveEvent): void => {
    heard += 1
    leads = false
    if (event.type === 'ended') void answer()
  }
  const take = async (row: InputRow): Promise<void> => {
    if (!leads) await standBy()
    if (Date.now() > expiresAt || row.handled_at || !(await claimInput(row.id))) return
    if (!leads) {
      leads = true
      onHello()
    }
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
      const hear = { hello: answer, event: (said: object) => hearOther(said as DriveEvent) }
      room ??= enterRoom(`drive:${id}`, { hear, onLive: onHello })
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

/** Whether the line is this computer's to run: the owner may have the project open on another one too. */
const claimInput = async (id: string): Promise<boolean> => {
  const { data, error } = await (
    await db()
  )
    .from('drive_inputs')
    .update({ handled_at: new Date().toISOString() })
    .eq('id', id)
    .is('handled_at', null)
    .select('id')
  fail(error)
  return data !== null && data.length > 0
}

/** Watches a teammate's agent until it is left. Each time one is in, the owner's computer sends all of it again. */
export const joinDrive = (grantId: string, onEvent: (event: DriveEvent) => void): (() => void) => {
  const room = enterRoom(`drive:${grantId}`, {
    hear: { event: said => onEvent(said as DriveEvent) },
    onLive: () => room.say('hello', {}),
  })
  return room.leave
}

export const sendDriveInput = async (grantId: string, text: string): Promise<void> => {
  const { error } = await (await db()).from('drive_inputs').insert({ grant_id: grantId, body: text })
  fail(error)
}
