import type { Events } from '../../shared/channels'
import { app } from './state'

/** Tells the window of an event. Without a window it is dropped: a new one starts from a snapshot. */
export const send = <Name extends keyof Events>(channel: Name, ...args: Parameters<Events[Name]>): void =>
  app.win?.send(channel, ...args)
