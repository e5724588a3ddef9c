/**
 * The window's end of the one socket to the engine. Everything sent keeps its order, both ways.
 *
 * Messages to the engine are [number, channel, ...arguments], where number 0 wants no answer.
 * Messages from it are [number, true, result], [number, false, reason] or, for an event, [0, channel, ...arguments].
 */
import type { Events, OneWays, Requests } from '../shared/channels'
import type { DesktopEvents, DesktopOneWays, DesktopRequests } from '../shared/channels/desktop'
import { decode, encode } from '../shared/channels/wire'

type AllRequests = Requests & DesktopRequests
type AllOneWays = OneWays & DesktopOneWays
type AllEvents = Events & DesktopEvents

declare const SERVES: unique symbol

/** Names a member's channel in its type, and only there, so that `complete.ts` sees that none is missing. */
export type Serves<Kind, Name> = { readonly [SERVES]?: readonly [Kind, Name] }

/** A bridge member that sends its arguments on a channel and gives the answer, or fails with its reason. */
export const request =
  <Name extends keyof AllRequests>(channel: Name): RequestMember<Name> =>
  (...args) =>
    new Promise((resolve, reject) => {
      waiting.set(++lastRequest, { resolve: resolve as (result: unknown) => void, reject })
      send(lastRequest, channel, args)
    })

/** A bridge member that sends its arguments on a channel and hears nothing back. */
export const oneWay =
  <Name extends keyof AllOneWays>(channel: Name): OneWayMember<Name> =>
  (...args) =>
    send(0, channel, args)

/** A bridge member that calls back on every event of a channel until the function it gives is called. */
export const event =
  <Name extends keyof AllEvents>(channel: Name): EventMember<Name> =>
  callback => {
    // A listener of its own for each subscription, so that each is removed by its own function only.
    const listener = (args: unknown[]): void => callback(...(args as Parameters<AllEvents[Name]>))
    const of = listeners.get(channel) ?? new Set()
    listeners.set(channel, of.add(listener))
    return () => void of.delete(listener)
  }

type RequestMember<Name extends keyof AllRequests> = Serves<'request', Name> &
  ((...args: Parameters<AllRequests[Name]>) => Promise<Awaited<ReturnType<AllRequests[Name]>>>)

type OneWayMember<Name extends keyof AllOneWays> = Serves<'one-way', Name> &
  ((...args: Parameters<AllOneWays[Name]>) => void)

type EventMember<Name extends keyof AllEvents> = Serves<'event', Name> &
  ((callback: (...args: Parameters<AllEvents[Name]>) => void) => () => void)

const RETRY_MS = 250

const waiting = new Map<number, { resolve: (result: unknown) => void; reject: (reason: Error) => void }>()
const listeners = new Map<string, Set<(args: unknown[]) => void>>()
let lastRequest = 0

/** What was sent before the socket opened. */
let early: (string | Blob)[] | undefined = []

const send = (id: number, channel: string, args: readonly unknown[]): void => {
  const encoded = encode([id, channel, ...args], true)
  const message = typeof encoded === 'string' ? encoded : new Blob([...encoded])
  if (early) early.push(message)
  else socket.send(message)
}

const receive = (received: unknown): void => {
  const [id, head, ...rest] = decode(
    received instanceof ArrayBuffer ? new Uint8Array(received) : String(received),
  )
  if (id === 0) {
    const called = [...(listeners.get(String(head)) ?? [])]
    for (const listener of called) listener(rest)
    return
  }
  const caller = waiting.get(Number(id))
  waiting.delete(Number(id))
  if (head === true) caller?.resolve(rest[0])
  else caller?.reject(new Error(String(rest[0])))
}

const connect = (): WebSocket => {
  const opened = new WebSocket(`ws://${location.host}/socket`)
  opened.binaryType = 'arraybuffer'
  return opened
}

const socket = connect()

socket.addEventListener('open', () => {
  for (const message of early ?? []) socket.send(message)
  early = undefined
})
socket.addEventListener('message', ({ data }) => receive(data))
socket.addEventListener('close', () => {
  for (const { reject } of waiting.values()) reject(new Error('The connection to the app was lost.'))
  waiting.clear()
  reloadWhenBack()
})

/** Events missed meanwhile never come again, so the page starts anew as soon as the engine answers. */
const reloadWhenBack = (): void => {
  setTimeout(() => {
    const attempt = connect()
    attempt.addEventListener('open', () => location.reload())
    attempt.addEventListener('error', reloadWhenBack)
  }, RETRY_MS)
}
