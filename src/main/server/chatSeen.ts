/**
 * How far the person has come in the team chat on this computer, also after a restart: what teammates write while the
 * app is closed is news at its next start.
 */
import { join } from 'node:path'
import type { Timestamp } from '../../shared/basics/timestamp'
import { dataDir } from '../files/dataDir'
import { readJson, saveSoon } from '../files/store'

type Seen = {
  /** When the newest message was written that came here. */
  readonly heardTo: Timestamp
  /** When the first message was written that they haven't seen, by its channel. */
  readonly unseen: Readonly<Record<string, Timestamp>>
}

/** Of everyone who signed in here, by their ids. */
type Everyone = Readonly<Record<string, Seen>>

let kept: Everyone | undefined

const file = (): string => join(dataDir(), 'team-chat.json')

/** Nothing for somebody who is new on this computer. */
export const seenBy = (userId: string): Seen | undefined => {
  kept ??= readJson<Everyone>(file(), {})
  return kept[userId]
}

const keep = (userId: string, seen: Seen): void => {
  kept = { ...kept, [userId]: seen }
  saveSoon(file(), () => kept)
}

export const hearTo = (userId: string, at: Timestamp): void => {
  const { heardTo = -1, unseen = {} } = seenBy(userId) ?? {}
  if (at > heardTo) keep(userId, { heardTo: at, unseen })
}

export const leaveUnseen = (userId: string, channelId: string, at: Timestamp): void => {
  const seen = seenBy(userId)
  if (seen && seen.unseen[channelId] === undefined)
    keep(userId, { ...seen, unseen: { ...seen.unseen, [channelId]: at } })
}

export const seeChannel = (userId: string, channelId: string): void => {
  const seen = seenBy(userId)
  if (seen?.unseen[channelId] === undefined) return
  const { [channelId]: _, ...unseen } = seen.unseen
  keep(userId, { ...seen, unseen })
}
