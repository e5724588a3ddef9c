/**
 * The app's tools for agents that run as programs of their own: one endpoint on this computer that speaks the
 * Model Context Protocol over HTTP. Each agent gets an address with a secret in it, and through that reaches its
 * own tool servers and nobody else's.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { IncomingMessage, Server, ServerResponse } from 'node:http'
import { text } from 'node:stream/consumers'
import { isRecord } from '../../shared/basics/shapes'
import { openSession } from './mcpSession'
import type { McpSession, ToolServerFactory } from './mcpSession'
import { withSoundArguments } from './toolArguments'

export type ToolMount = {
  /** Each server's address, by its name. */
  readonly urls: Readonly<Record<string, string>>
  /** Ends the addresses and the sessions that are open at them. */
  readonly unmount: () => void
}

type Mount = {
  readonly factories: ReadonlyMap<string, ToolServerFactory>
  /** By server and session id, so that a session is known at its own server only. */
  readonly sessions: Map<string, McpSession>
}

type Listener = { readonly server: Server; readonly port: number }

export class McpHost {
  #listening: Promise<Listener> | undefined
  /** By the secret in their addresses. */
  readonly #mounts = new Map<string, Mount>()

  /** Listens, if it doesn't yet. Whoever calls meanwhile shares the one start. */
  start(): Promise<Listener> {
    const listening = (this.#listening ??= this.#listen())
    listening.catch(() => {
      if (this.#listening === listening) this.#listening = undefined
    })
    return listening
  }

  /** Gives one agent its tool servers, by their names. */
  async mount(factories: Readonly<Record<string, ToolServerFactory>>): Promise<ToolMount> {
    const { port } = await this.start()
    const token = randomBytes(24).toString('hex')
    const mount: Mount = { factories: new Map(Object.entries(factories)), sessions: new Map() }
    this.#mounts.set(token, mount)
    const urls = Object.keys(factories).map(name => [name, `http://127.0.0.1:${port}/mcp/${token}/${name}`])
    return {
      urls: Object.fromEntries(urls),
      unmount: () => {
        this.#mounts.delete(token)
        closeSessions(mount)
      },
    }
  }

  /** Answers a request, whatever becomes of it. */
  async handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      await this.route(request, response)
    } catch (error) {
      console.error('MCP request failed', error)
      if (!response.headersSent) response.writeHead(500)
      response.end()
    }
  }

  /** Leads a request to its session, or opens one. */
  async route(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const [, root, token = '', name = ''] = (request.url ?? '').split('?', 1).join().split('/')
    const mount = root === 'mcp' ? this.#mounts.get(token) : undefined
    const factory = mount?.factories.get(name)
    if (!mount || !factory || !isLocal(request)) return refuse(response, 404)

    let body: unknown
    if (request.method === 'POST') {
      const posted = await text(request)
      try {
        body = withSoundArguments(JSON.parse(posted))
      } catch {
        return refuse(response, 400)
      }
    }

    const id = request.headers['mcp-session-id']?.toString()
    if (id === undefined && !(isRecord(body) && body.method === 'initialize')) return refuse(response, 400)
    // The mount may have ended while the request came in.
    if (this.#mounts.get(token) !== mount) return refuse(response, 404)
    const session = id === undefined ? await open(mount, name, factory) : mount.sessions.get(`${name}:${id}`)
    if (!session) return refuse(response, 404)
    await session.answer(request, response, body)
  }

  /** Ends all mounts and listens no more; a later mount starts anew, at another port. */
  stop(): void {
    for (const mount of this.#mounts.values()) closeSessions(mount)
    this.#mounts.clear()
    const listening = this.#listening
    this.#listening = undefined
    listening?.then(
      ({ server }) => {
        server.close()
        server.closeAllConnections()
      },
      () => undefined, // It never listened, as whoever started it has heard.
    )
  }

  async #listen(): Promise<Listener> {
    const server = createServer((request, response) => void this.handle(request, response))
    server.listen(0, '127.0.0.1')
    await once(server, 'listening')
    server.on('error', error => console.error('The tool endpoint turned a caller away', error))
    const address = server.address()
    if (!address || typeof address === 'string') throw new Error('The tool endpoint has no port.')
    return { server, port: address.port }
  }
}

const open = ({ sessions }: Mount, name: string, factory: ToolServerFactory): Promise<McpSession> =>
  openSession(factory, {
    opened: (id, session) => void sessions.set(`${name}:${id}`, session),
    closed: id => void sessions.delete(`${name}:${id}`),
  })

const LOOPBACK_PEERS = ['127.0.0.1', '::ffff:127.0.0.1']
const LOOPBACK_NAMES = ['127.0.0.1', 'localhost', '[::1]']

/**
 * Whether a request comes from a program on this computer. A web page can have the browser send one, too, but
 * then it carries the page's origin, or the name that the page gave this computer.
 */
const isLocal = ({ socket, headers: { host, origin } }: IncomingMessage): boolean =>
  LOOPBACK_PEERS.includes(socket.remoteAddress ?? '') &&
  host === `127.0.0.1:${socket.localPort}` &&
  (origin === undefined || (URL.canParse(origin) && LOOPBACK_NAMES.includes(new URL(origin).hostname)))

const refuse = (response: ServerResponse, status: number): void => {
  response.writeHead(status).end()
}

const closeSessions = ({ sessions }: Mount): void => {
  for (const session of sessions.values()) session.close()
}
