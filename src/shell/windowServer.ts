/**
 * The loopback server behind the window: it serves the page and carries the one socket between the page and
 * the engine. Any program or web page on this computer can reach a loopback port, so a caller without this
 * start's secret, or from another origin, gets nothing at all.
 */
import { randomBytes, timingSafeEqual } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { createServer, request, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join, normalize } from 'node:path'
import type { Duplex } from 'node:stream'
import { WebSocketServer, type WebSocket } from 'ws'
import { messageOf } from '../shared/basics/messageOf'
import { decode, encode } from '../shared/channels/wire'
import { contentType } from './contentType'

/** The page's origin is the same at every start, whatever the port, so that its local storage lasts. */
export const WINDOW_HOST = 'halvo.localhost'
export const WINDOW_ORIGIN = `http://${WINDOW_HOST}`

const COOKIE = 'halvo-session'

/** Several files of 25 MB may be attached to one message. */
const LARGEST_MESSAGE = 2 ** 31 - 1

export type Handlers = {
  /** Answers a request of the page. What it throws reaches the page as the failure's text. */
  readonly request: (channel: string, args: unknown[]) => unknown
  /** Takes a message that wants no answer. */
  readonly message: (channel: string, args: unknown[]) => void
}

export type WindowServer = {
  readonly port: number
  /** What the window's browser must send along; nobody else knows it. */
  readonly cookie: { readonly name: string; readonly value: string }
  /**
   * Gives an address at which the browser finds this page as it starts, before it can be given the secret. Other
   * programs may see the address on its command line, so nothing but what anybody may read belongs there.
   */
  readonly showFirst: (page: string) => string
  /** Sends an event to the page; without a page it is dropped. */
  readonly send: (channel: string, args: readonly unknown[]) => void
  readonly close: () => void
}

/**
 * Serves the built page from a folder, or passes its requests on to a development server. `onStranger` hears of
 * each caller that is turned away: it may be the page, when its browser has lost the secret.
 */
export const startWindowServer = async (
  page: { readonly folder: string; readonly developmentUrl?: string | undefined },
  handlers: Handlers,
  onStranger: () => void = () => undefined,
): Promise<WindowServer> => {
  const secret = randomBytes(32).toString('hex')
  const knows = (caller: IncomingMessage): boolean => {
    const { host, origin = WINDOW_ORIGIN } = caller.headers
    const own = host === WINDOW_HOST && origin === WINDOW_ORIGIN && sameText(cookieOf(caller), secret)
    if (!own) onStranger()
    return own
  }

  let first: { readonly path: string; readonly page: string } | undefined
  const server = createServer(
    guarded((caller, answer: ServerResponse) => {
      if (first && caller.url === first.path && caller.headers.host === WINDOW_HOST) {
        answer.writeHead(200, { 'content-type': contentType('index.html'), 'cache-control': 'no-store' })
        return void answer.end(first.page)
      }
      if (!knows(caller)) return void caller.socket.destroy()
      if (page.developmentUrl && caller.url !== '/bridge.js') passOn(page.developmentUrl, caller, answer)
      else void serve(page.folder, caller, answer)
    }),
  )
  const sockets = new WebSocketServer({ noServer: true, maxPayload: LARGEST_MESSAGE })
  let current: WebSocket | undefined

  server.on(
    'upgrade',
    guarded((caller, socket: Duplex, head: Buffer) => {
      if (!knows(caller) || !caller.headers.origin || caller.url !== '/socket') return void socket.destroy()
      sockets.handleUpgrade(caller, socket, head, opened => {
        // A page that loads again opens a new socket, maybe before the old one is known to be gone.
        current?.terminate()
        current = opened
        serveSocket(opened, handlers)
      })
    }),
  )
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(0, '127.0.0.1', resolve)
  })
  // Such as when callers have used up the files that a process may have open.
  server.on('error', error => console.error("The window's server turned a caller away", error))
  return {
    port: (server.address() as AddressInfo).port,
    cookie: { name: COOKIE, value: secret },
    showFirst: page => {
      first = { path: `/?${randomBytes(16).toString('hex')}`, page }
      return WINDOW_ORIGIN + first.path
    },
    send: (channel, args) => {
      if (current?.readyState === current?.OPEN) current?.send(...written([0, channel, ...args]))
    },
    close: () => {
      current?.terminate()
      server.close()
      server.closeAllConnections()
    },
  }
}

const serveSocket = (socket: WebSocket, handlers: Handlers): void => {
  const answer = (id: unknown, works: boolean, result: unknown): void => {
    if (socket.readyState === socket.OPEN) socket.send(...written([id, works, result]))
  }
  const fail = (id: unknown, error: unknown): void => answer(id, false, messageOf(error))

  socket.on('error', () => socket.terminate())
  socket.on('message', (data: Buffer, isBinary) => {
    let id: unknown = 0
    try {
      const [given, channel, ...args] = decode(isBinary ? data : data.toString())
      id = given
      if (id === 0) return handlers.message(String(channel), args)
      const result = handlers.request(String(channel), args)
      // A result at hand is sent in this very step: events that come later must not overtake it.
      if (!(result instanceof Promise)) return answer(id, true, result)
      result.then(
        value => answer(id, true, value),
        (error: unknown) => fail(id, error),
      )
    } catch (error) {
      if (id) fail(id, error)
      else console.error("Couldn't read a message of the window", error)
    }
  })
}

const written = (message: readonly unknown[]): [string | Buffer, { binary: boolean }] => {
  const encoded = encode(message)
  return typeof encoded === 'string'
    ? [encoded, { binary: false }]
    : [Buffer.concat(encoded), { binary: true }]
}

const cookieOf = (caller: IncomingMessage): string =>
  caller.headers.cookie
    ?.split('; ')
    .find(cookie => cookie.startsWith(`${COOKIE}=`))
    ?.slice(COOKIE.length + 1) ?? ''

const sameText = (given: string, secret: string): boolean => {
  const [one, other] = [Buffer.from(given), Buffer.from(secret)]
  return one.length === other.length && timingSafeEqual(one, other)
}

/** Whatever goes wrong with one caller ends its connection, never the engine. */
const guarded =
  <Rest extends unknown[]>(take: (caller: IncomingMessage, ...rest: Rest) => void) =>
  (caller: IncomingMessage, ...rest: Rest): void => {
    try {
      take(caller, ...rest)
    } catch (error) {
      console.error("A request to the window's server failed", error)
      caller.socket.destroy()
    }
  }

/** Built files under assets/ carry a fingerprint in their names, so the browser may keep them for good. */
const serve = async (folder: string, caller: IncomingMessage, answer: ServerResponse): Promise<void> => {
  try {
    const path = normalize(decodeURIComponent(new URL(caller.url ?? '/', WINDOW_ORIGIN).pathname))
    const file = join(folder, path === '/' || path === '\\' ? 'index.html' : path)
    const content = await readFile(file)
    answer.writeHead(200, {
      'content-type': contentType(file),
      'cache-control': path.startsWith('/assets/') ? 'max-age=31536000, immutable' : 'no-cache',
      'x-content-type-options': 'nosniff',
    })
    answer.end(content)
  } catch {
    answer.writeHead(404, { 'content-type': 'text/plain' }).end('Not found')
  }
}

const passOn = (developmentUrl: string, caller: IncomingMessage, answer: ServerResponse): void => {
  const { host } = new URL(developmentUrl)
  const onward = request(
    new URL(caller.url ?? '/', developmentUrl),
    { method: caller.method, headers: { ...caller.headers, host, cookie: '' } },
    result => {
      answer.writeHead(result.statusCode ?? 502, result.headers)
      result.pipe(answer)
    },
  )
  onward.once('error', () =>
    answer.headersSent ? answer.destroy() : answer.writeHead(502).end('The development server is gone.'),
  )
  caller.pipe(onward)
}
