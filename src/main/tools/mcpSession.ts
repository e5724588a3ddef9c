/** One client's conversation with one of the app's tool servers, over HTTP. */
import { randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'

/** Makes a tool server for one session, from how things are at that moment. */
export type ToolServerFactory = () => Connectable | Promise<Connectable>

type Connectable = Pick<McpServer, 'connect'>

export type McpSession = {
  /** Answers a request of this client. A post comes with what its body holds. */
  readonly answer: (request: IncomingMessage, response: ServerResponse, body: unknown) => Promise<void>
  /** Ends the session, and with it what still waits for an answer. */
  readonly close: () => void
}

/** Many clients, Node's own `fetch` among them, give up when they hear nothing for five minutes. */
const SIGN_OF_LIFE_MS = 60_000

type SessionEvents = {
  /** The client has introduced itself, and uses this id from now on. */
  readonly opened: (id: string, session: McpSession) => void
  readonly closed: (id: string) => void
}

/** Starts a session with a tool server of its own. */
export const openSession = async (
  factory: ToolServerFactory,
  { opened, closed }: SessionEvents,
): Promise<McpSession> => {
  // Loaded at the first session, so that a start of the app doesn't pay for it.
  const library = await import('@modelcontextprotocol/sdk/server/webStandardStreamableHttp.js')
  const transport = new library.WebStandardStreamableHTTPServerTransport({
    sessionIdGenerator: randomUUID,
    enableJsonResponse: true,
    onsessioninitialized: id => opened(id, session),
  })
  const waiting = new Set<ServerResponse>()
  // oxlint-disable-next-line unicorn/prefer-add-event-listener -- the library has no other way
  transport.onclose = () => {
    if (transport.sessionId) closed(transport.sessionId)
    // The library forgets calls that are under way, and their callers would wait for ever.
    for (const response of waiting) {
      if (response.headersSent) response.destroy()
      else response.writeHead(404).end()
    }
  }

  const session: McpSession = {
    answer: async (request, response, body) => {
      const ended = request.method === 'POST' ? keepWaiting(response, waiting) : undefined
      const answer = await transport.handleRequest(asked(request), { parsedBody: body })
      ended?.()
      await send(answer, response)
    },
    close: () => {
      transport.close().catch(() => undefined) // Nobody can reach it any more, closed or not.
    },
  }
  await (await factory()).connect(transport)
  return session
}

/** Has a client wait for as long as a tool takes; gives what ends that. Blanks in front of JSON mean nothing. */
const keepWaiting = (response: ServerResponse, waiting: Set<ServerResponse>): (() => void) => {
  const signs = setInterval(() => {
    if (!response.headersSent) response.writeHead(200, { 'content-type': 'application/json' })
    response.write(' ')
  }, SIGN_OF_LIFE_MS)
  const end = () => {
    clearInterval(signs)
    waiting.delete(response)
  }
  waiting.add(response)
  response.once('close', end)
  return end
}

/** A request as the library takes it. Its body has been read. */
const asked = ({ url = '', method = '', headers }: IncomingMessage): Request =>
  new Request(new URL(url, 'http://127.0.0.1'), {
    method,
    headers: Object.entries(headers).map(([name, value]) => [name, String(value)]),
  })

const send = async ({ status, headers, body }: Response, response: ServerResponse): Promise<void> => {
  if (!response.headersSent) response.writeHead(status, Object.fromEntries(headers))
  response.flushHeaders() // The first event of a stream may be long in coming.
  const reader = body?.getReader()
  // Most streams end when the client leaves.
  response.once('close', () => void reader?.cancel())
  for (let part = await reader?.read(); part?.value; part = await reader?.read()) response.write(part.value)
  response.end()
}
