import type { Events } from '../../shared/channels'
import type { WrittenJson } from '../../shared/channels/wire'
import { app } from './state'

/** What is sent may be written already. */
type Sent<Args extends readonly unknown[]> = { [At in keyof Args]: Args[At] | WrittenJson<Args[At]> }

/** Tells the window of an event. Without a window it is dropped: a new one starts from a snapshot. */
export const send = <Name extends keyof Events>(
  channel: Name,
  ...args: Sent<Parameters<Events[Name]>>
): void => app.win?.send(channel, ...args)
