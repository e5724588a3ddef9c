/*
 * Drives `McpHost` over real HTTP with the official client, hand-made requests, Claude Code and
 * the stdio relay. `mounted` puts two servers with the same tools on a host and returns their
 * addresses; `connected` and `relayTo` reach such an address as a proper client does, `send` and
 * `begin` with raw requests. A raw request after the first needs the session id that came back
 * from `INITIALIZE`. Where timing matters, the test and the tool `wait` share a `hold`: the test
 * awaits `reached`, acts, and then releases it. Hosts and clients are closed through `atEnd`.
 */
import { createSdkMcpServer, query, tool as defineTool } from '@anthropic-ai/claude-agent-sdk'
import type { McpServerConfig } from '@anthropic-ai/claude-agent-sdk'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { readFile, writeFile } from 'node:fs/promises'
import { once } from 'node:events'
import { request } from 'node:http'
import type { IncomingMessage } from 'node:http'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, test, vi } from 'vitest'
import { z } from 'zod'
import { bridgeCommand } from '../../../src/main/tools/bridgeCommand'
import { McpHost } from '../../../src/main/tools/mcpHost'
import type { ToolMount } from '../../../src/main/tools/mcpHost'
import { atEnd } from '../../kit/cleanup'
import { hold, scriptedModel, tool } from '../../kit/model'
import { temporaryFolder } from '../../kit/project'

/**
 * The transport wants a client to accept both forms of answer, so a raw request names them both.
 */
const ACCEPT = 'application/json, text/event-stream'
const INITIALIZE = {
  jsonrpc: '2.0',
  id: 1,
  method: 'initialize',
  params: { protocolVersion: '2025-06-18', capabilities: {}, clientInfo: { name: 'test', version: '1' } },
}

test('the official client lists and calls tools, also with what agents leave out', async () => {
  const { urls } = await mounted()
  const client = await connected(urls.workspace)

  const { tools } = await client.listTools()
  expect(tools.map(({ name }) => name)).toEqual(['greet', 'wait'])
  const call = async (given?: Record<string, unknown>) => {
    const { content, isError } = await client.callTool({ name: 'greet', arguments: given })
    return isError ? 'refused' : content
  }
  expect(await call()).toEqual([{ type: 'text', text: 'Hello, you.' }])
  // Agents send null for what they leave out. The schema's `optional()` by itself takes undefined
  // but not null, so null has to be dropped before the arguments are checked. A list, in contrast,
  // isn't bent into a text.
  expect(await call({ name: null })).toEqual([{ type: 'text', text: 'Hello, you.' }])
  expect(await call({ name: 'Grüße 👋' })).toEqual([{ type: 'text', text: 'Hello, Grüße 👋.' }])
  expect(await call({ name: ['Ada'] })).toBe('refused')
})

test('what does not belong to the agent gets nothing', async () => {
  // Both mounts share one host and so one port. What tells the two agents apart is the path alone,
  // which the cases below rely on.
  const host = new McpHost()
  const [{ urls }, other] = await Promise.all([mounted({ host }), mounted({ host })])
  const { workspace = '', office = '' } = urls
  const { port, pathname } = new URL(workspace)
  expect(new URL(other.urls.workspace ?? '').port).toBe(port)
  const opened = await send(workspace, { body: INITIALIZE })
  const session = { 'mcp-session-id': String(opened.headers['mcp-session-id']) }
  const list = { jsonrpc: '2.0', id: 2, method: 'tools/list' }

  // A wrong page, host name, path or owner gets 404, as if nothing were there. At the right
  // address, a missing session or a body that can't be used gets 400. `constructor` is a name that
  // plain objects inherit, so a careless lookup among the mounted servers would find something
  // under it.
  const cases: readonly (readonly [what: string, status: number, url: string, sent: Sent])[] = [
    ['its own session', 200, workspace, { headers: session, body: list }],
    ['a query behind the address', 200, `${workspace}?a=/b`, { headers: session, body: list }],
    [
      'a page of this computer',
      200,
      workspace,
      { headers: { ...session, origin: 'http://localhost:3000' }, body: list },
    ],
    [
      'a foreign page',
      404,
      workspace,
      { headers: { ...session, origin: 'https://example.com' }, body: list },
    ],
    ['a page without a name', 404, workspace, { headers: { ...session, origin: 'null' }, body: list }],
    [
      'a foreign name for this computer',
      404,
      workspace,
      { headers: { ...session, host: `example.com:${port}` }, body: list },
    ],
    ['another port', 404, workspace, { headers: { ...session, host: '127.0.0.1:1' }, body: list }],
    ['a wrong secret', 404, workspace.replace(pathname, '/mcp/0/workspace'), { body: INITIALIZE }],
    ['another path', 404, workspace.replace('/mcp/', '/x/'), { body: INITIALIZE }],
    [
      'a server that nobody mounted',
      404,
      workspace.replace(/workspace$/, 'constructor'),
      { body: INITIALIZE },
    ],
    ["another server's session", 404, office, { headers: session, body: list }],
    ["another agent's session", 404, other.urls.workspace ?? '', { headers: session, body: list }],
    ['no session', 400, workspace, { body: list }],
    ['no session, in a batch', 400, workspace, { body: [INITIALIZE] }],
    ['a stream without a session', 400, workspace, { method: 'GET' }],
    ['an end without a session', 400, workspace, { method: 'DELETE' }],
    ['no JSON', 400, workspace, { headers: session, body: '{"jsonrpc":' }],
    ['no message', 400, workspace, { headers: session, body: null }],
  ]
  for (const [what, status, url, sent] of cases) {
    // The name of the case is compared along with the status, so that a failure says which row it
    // was.
    expect([what, (await send(url, sent)).status]).toEqual([what, status])
  }
})

test('a client that vanishes in the middle of a call harms nobody', async () => {
  const waiting = hold()
  const { urls } = await mounted({ waiting })
  const leaving = await connected(urls.workspace)
  const staying = await connected(urls.workspace)
  // The rejection is caught right here, because it comes while the test is busy closing the
  // client.
  const lost = leaving.callTool({ name: 'wait' }).catch(() => 'lost')
  await waiting.reached

  await leaving.close()
  expect(await lost).toBe('lost')
  // The abandoned tool now finishes with nobody to answer. The hold stays released, so the other
  // client's call to the same tool returns without a second release.
  waiting.release()
  expect(await staying.callTool({ name: 'wait' })).toMatchObject({ content: [{ text: 'Done.' }] })
})

test('a client hears something while a tool takes its time', async () => {
  // This has to come before the host is mounted, so that an interval set by the host is a fake
  // one. Other timers stay real, and the requests go over the network as usual.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  atEnd(() => vi.useRealTimers())
  const waiting = hold()
  const { urls } = await mounted({ waiting })
  const opened = await send(urls.workspace ?? '', { body: INITIALIZE })
  const headers = { 'mcp-session-id': String(opened.headers['mcp-session-id']) }
  const body = { jsonrpc: '2.0', id: 2, method: 'tools/call', params: { name: 'wait' } }
  const call = begin(urls.workspace ?? '', { headers, body })
  await waiting.reached
  vi.advanceTimersByTime(120_000)
  // `begin` returns once an answer has started. The tool is released after this line, so if the
  // host stayed silent until the tool was done, the test would hang here.
  const answer = await call
  waiting.release()
  // The whole body parses as one JSON text, so whatever was sent ahead of the result can be
  // nothing but white space.
  expect(JSON.parse(await text(answer))).toMatchObject({ result: { content: [{ text: 'Done.' }] } })
})

test('an end answers the calls under way, and a later mount listens anew', async () => {
  const waiting = hold()
  const host = new McpHost()
  const { urls, unmount } = await mounted({ host, waiting })
  const client = await connected(urls.workspace)
  const call = client.callTool({ name: 'wait' }).catch((error: unknown) => error)
  await waiting.reached

  unmount()
  // Ending a mount twice must do no harm.
  unmount()
  expect(await call).toMatchObject({ code: 404 })
  // The host is still listening here and refuses the address. After `stop` there is no one on the
  // port at all, so the request itself fails, and the next mount has to open one again.
  expect((await send(urls.workspace ?? '', { body: INITIALIZE })).status).toBe(404)

  host.stop()
  await expect(send(urls.workspace ?? '', { body: INITIALIZE })).rejects.toThrow()
  await connected((await mounted({ host })).urls.workspace)
})

test('Claude Code uses the tools over HTTP and through the relay', async () => {
  const { urls } = await mounted()
  const servers: Record<string, McpServerConfig> = {
    http: { type: 'http', url: urls.workspace ?? '' },
    stdio: await relayTo(urls.workspace),
  }
  const model = await scriptedModel()
  for (const [name, server] of Object.entries(servers)) {
    // The model first asks for the tool and then, having its result, says “Greeted.” The last
    // request that it received therefore carries what the tool answered, and that is checked after
    // the turn.
    model.replies(tool('mcp__tools__greet', { name }), 'Greeted.')
    const turn = query({
      prompt: 'Greet somebody.',
      options: { mcpServers: { tools: server }, allowedTools: ['mcp__tools__greet'], settingSources: [] },
    })
    for await (const message of turn) {
      if (message.type === 'result') expect(message).toMatchObject({ result: 'Greeted.' })
    }
    expect(model.requests.at(-1)?.text).toBe(`Hello, ${name}.`)
  }
})

test('the relay script follows the build', async () => {
  const folder = await temporaryFolder()
  const script = join(folder, 'mcp-bridge.cjs')
  // An older script is in the way, with other content. It has to be replaced, or the app would go
  // on starting a relay that no longer fits it.
  await writeFile(script, 'exit')
  expect(bridgeCommand(folder, 'http://a', false)).toEqual({
    command: process.execPath,
    args: [script],
    env: [{ name: 'MCP_URL', value: 'http://a' }],
  })
  expect(await readFile(script, 'utf8')).toContain('mcp-session-id')
  expect(bridgeCommand(folder, 'http://a', true).args.at(-1)).toBe('--mcp-bridge')
})

test('the official client works through the relay until the app ends the mount', async () => {
  const { urls, unmount } = await mounted()
  const client = new Client({ name: 'test', version: '1' })
  await client.connect(new StdioClientTransport(await relayTo(urls.workspace)))
  atEnd(() => client.close())
  expect(await client.callTool({ name: 'greet' })).toMatchObject({ content: [{ text: 'Hello, you.' }] })
  unmount()
  // The relay is a process of its own and outlives the mount, so it has to pass the refusal on as
  // an error and not leave the call waiting.
  await expect(client.callTool({ name: 'greet' })).rejects.toThrow('HTTP status 404')
})

/** A host with two servers of the same tools. One tool answers when the test lets it. */
async function mounted({
  host = new McpHost(),
  waiting = hold(),
}: { readonly host?: McpHost; readonly waiting?: ReturnType<typeof hold> } = {}): Promise<ToolMount> {
  // Registered once per mount, so a host that is shared by two mounts is stopped twice.
  atEnd(() => host.stop())
  // A function and not one server, since an MCP server is tied to one connection at a time and
  // some tests open several sessions at the same address.
  const factory = () =>
    createSdkMcpServer({
      name: 'tools',
      tools: [
        defineTool(
          'greet',
          'Greets somebody.',
          { name: z.string().optional() },
          async ({ name = 'you' }) => ({
            content: [{ type: 'text', text: `Hello, ${name}.` }],
          }),
        ),
        defineTool('wait', 'Takes its time.', {}, async () => {
          waiting.reach()
          await waiting.released
          return { content: [{ type: 'text', text: 'Done.' }] }
        }),
      ],
    }).instance
  return host.mount({ workspace: factory, office: factory })
}

async function connected(url = ''): Promise<Client> {
  const client = new Client({ name: 'test', version: '1' })
  await client.connect(new StreamableHTTPClientTransport(new URL(url)))
  atEnd(() => client.close())
  return client
}

/** How a client starts the relay to a server. */
async function relayTo(url = ''): Promise<{ command: string; args: string[]; env: Record<string, string> }> {
  const { command, args, env } = bridgeCommand(await temporaryFolder(), url, false)
  return { command, args: [...args], env: Object.fromEntries(env.map(({ name, value }) => [name, value])) }
}

type Sent = {
  readonly method?: string
  readonly headers?: Readonly<Record<string, string>>
  /** What is posted: text as it is, anything else as JSON. */
  readonly body?: unknown
}

/** Sends a request as no well-behaved client would: `fetch` lets nobody choose the host's name. */
async function send(url: string, sent: Sent) {
  const answer = await begin(url, sent)
  // The body is read to its end even though nobody looks at it, so that the connection is done
  // with before the next request.
  await text(answer)
  return { status: answer.statusCode, headers: answer.headers }
}

/** Sends a request and waits for the beginning of its answer. */
async function begin(url: string, { method = 'POST', headers, body }: Sent): Promise<IncomingMessage> {
  // Each request gets a fresh connection. The given headers are spread last, so a case can put its
  // own `host` or `origin` in place of the usual one.
  const outgoing = request(url, {
    method,
    agent: false,
    headers: { 'content-type': 'application/json', accept: ACCEPT, ...headers },
  })
  // Without a body nothing is sent, as `JSON.stringify` turns undefined into undefined; null is
  // sent as the text `null`, which is JSON but no message.
  outgoing.end(typeof body === 'string' ? body : JSON.stringify(body))
  // `once` rejects if the request emits an error first, which is how a closed port reaches the
  // caller.
  const [answer]: IncomingMessage[] = await once(outgoing, 'response')
  if (!answer) throw new Error('No answer came.')
  return answer
}
