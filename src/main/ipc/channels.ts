/** The engine's side of the contract: who answers each channel. Events to the window go through `send`. */
import type { OneWays, Requests } from '../../shared/channels'
import type { WrittenJson } from '../../shared/channels/wire'
import { offices } from '../app/state'

/** What a handler may give: its answer, a promise of it, or its answer as JSON that is written already. */
type Answer<Result> = Result | Promise<Result> | WrittenJson<Result>

type Handler = (...args: unknown[]) => unknown

const requests = new Map<string, Handler>()
const oneWays = new Map<string, Handler>()

/** Answers a request channel. A thrown error's message is what the person may read. */
export const handle = <Name extends keyof Requests>(
  channel: Name,
  handler: (...args: Parameters<Requests[Name]>) => Answer<Awaited<ReturnType<Requests[Name]>>>,
): void => register(requests, channel, handler as Handler)

/** Listens to a one-way channel. */
export const listen = <Name extends keyof OneWays>(
  channel: Name,
  listener: (...args: Parameters<OneWays[Name]>) => void,
): void => register(oneWays, channel, listener as Handler)

/** What the window's socket calls; names that nobody registered fail there. */
export const handlers = {
  request: (channel: string, args: unknown[]): unknown => call(requests, channel, args),
  message: (channel: string, args: unknown[]): void => void call(oneWays, channel, args),
}

/** Most channels begin with the project that they are about. Not all ask for its office, which knows whom to trust there. */
const call = (channels: Map<string, Handler>, channel: string, args: unknown[]): unknown => {
  const handler = find(channels, channel)
  const [about] = args
  if (typeof about === 'string') offices.get(about)
  return handler(...args)
}

const register = (channels: Map<string, Handler>, channel: string, handler: Handler): void => {
  if (channels.has(channel)) throw new Error(`${channel} is registered twice.`)
  channels.set(channel, handler)
}

const find = (channels: Map<string, Handler>, channel: string): Handler => {
  const handler = channels.get(channel)
  if (!handler) throw new Error(`Unknown channel: ${channel}`)
  return handler
}
