import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { ServerResponse } from 'node:http'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { atEnd } from '../../../test/kit/cleanup'
import { relayStdio } from './stdioRelay'

const JSON_TYPE = { 'content-type': 'application/json' }
const EVENTS_TYPE = { 'content-type': 'text/event-stream' }

/** How the endpoint answers each method. */
const ANSWERS: Readonly<Record<string, (response: ServerResponse) => void>> = {
  // The line break inside the JSON would split the message in two if the relay passed the body on
  // as it came.
  one: response => response.writeHead(200, JSON_TYPE).end('{ "id": 1,\n "result": "ä" }'),
  list: response => response.writeHead(200, JSON_TYPE).end('[{"id":1},{"id":2},{"id":3}]'),
  // Both line ends occur, and "data:" with and without a space, since a stream may use either.
  events: response =>
    response.writeHead(200, EVENTS_TYPE).end('event: message\r\ndata: {"id":1}\r\n\r\ndata:{"id":2}\n\n'),
  nothing: response => response.writeHead(202).end(),
  gone: response => response.writeHead(404).end(),
  refused: response => response.writeHead(400, JSON_TYPE).end('{"id":null,"error":{"message":"No."}}'),
  page: response => response.writeHead(200).end('<html>'),
  // Waits until the piece is written, so that the answer has begun when the connection breaks.
  broken: response => response.writeHead(200, JSON_TYPE).write('{', () => response.destroy()),
}

const ONE = { id: 1, result: 'ä' }
const failed = (message: unknown) => ({ jsonrpc: '2.0', id: 7, error: { code: -32000, message } })

// A notification has no id, so even its 404 must leave the output empty.
test.concurrent.each<[what: string, input: readonly string[], output: readonly unknown[]]>([
  ['an answer', ['{"id":1,"method":"one"}\n'], [ONE]],
  ['a message in two pieces', ['{"id":1,"met', 'hod":"one"}\n'], [ONE]],
  ['two messages in one piece', ['{"method":"one"}\n\n{"method":"one"}\r\n'], [ONE, ONE]],
  ['a list of answers', ['{"id":1,"method":"list"}\n'], [{ id: 1 }, { id: 2 }, { id: 3 }]],
  ['a stream of answers', ['{"id":1,"method":"events"}\n'], [{ id: 1 }, { id: 2 }]],
  ['a notification', ['{"method":"nothing"}\n{"method":"gone"}\n'], []],
  ['no JSON', ['Hello?\n{"id":1,"method":"one"}\n'], [ONE]],
  ['an empty refusal', ['{"id":7,"method":"gone"}\n'], [failed('HTTP status 404')]],
  ['a refusal that names no request', ['{"id":7,"method":"refused"}\n'], [failed('No.')]],
  ['an answer that is no JSON', ['{"id":7,"method":"page"}\n'], [failed(expect.stringContaining('JSON'))]],
  ['an answer that breaks off', ['{"id":7,"method":"broken"}\n'], [failed('aborted')]],
])('%s', async (_what, input, output) => {
  const url = await endpoint(method => ANSWERS[method])
  expect(await relayed(url, input)).toEqual({ code: 0, output })
})

test('what follows "initialize" waits for its session, and the end for every answer', async () => {
  const seen: unknown[] = []
  const url = await endpoint((method, session) => {
    seen.push([method, session])
    if (method === 'initialize') {
      // Both messages arrive in one piece, so "a" is read while this answer is still 50 ms away.
      // Posted at once, it would carry no session.
      return response =>
        setTimeout(() => response.writeHead(200, { 'mcp-session-id': 's' }).end('{"id":0}'), 50)
    }
    // The input ends about 10 ms after the piece, long before this answer. A relay that left then
    // would lose it.
    return response => setTimeout(() => response.writeHead(200).end('{"id":1}'), 50)
  })
  const { code, output } = await relayed(url, ['{"id":0,"method":"initialize"}\n{"id":1,"method":"a"}\n'])
  expect(seen).toEqual([
    ['initialize', undefined],
    ['a', 's'],
  ])
  expect({ code, output }).toEqual({ code: 0, output: [{ id: 0 }, { id: 1 }] })
})

test.concurrent.each([
  [undefined, 1, []],
  ['http://localhost:1/mcp/a/b', 1, []],
  ['http://127.0.0.1:1/', 1, []],
  ['http://127.0.0.1:1@example.com/mcp/', 1, []],
  ['http://127.0.0.1:1/mcp/a/b', 0, [failed(expect.stringContaining('ECONNREFUSED'))]],
])('the address %s', async (url, code, output) => {
  expect(await relayed(url, ['{"id":7,"method":"one"}\n'])).toEqual({ code, output })
})

/** Something that answers each method in its own way. */
async function endpoint(
  answerTo: (method: string, session: unknown) => ((response: ServerResponse) => void) | undefined,
): Promise<string> {
  const server = createServer((request, response) => {
    void text(request).then(posted => {
      const { method }: { method: string } = JSON.parse(posted)
      answerTo(method, request.headers['mcp-session-id'])?.(response)
    })
  })
  // Port 0 lets the system choose a free one, so tests that run at the same time don't collide.
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  atEnd(() => server.close())
  const address = server.address()
  return `http://127.0.0.1:${typeof address === 'object' ? address?.port : address}/mcp/a/b`
}

/** What a relay writes to some input, piece by piece, and its exit code. */
async function relayed(url: string | undefined, input: readonly string[]) {
  // Only the function's text gets there, so a relay that used something from outside itself would
  // fail here.
  const program = `(${relayStdio.toString()})(process.env.MCP_URL, code => process.exit(code))`
  const env = { ...process.env, ...(url && { MCP_URL: url }) }
  const child = spawn(process.execPath, ['-e', program], { env, stdio: ['pipe', 'pipe', 'inherit'] })
  child.stdin.on('error', () => undefined) // One that ended at once reads nothing.
  // Listened for before anything is written, since a relay that refuses its address may exit
  // between two pieces.
  const exit = once(child, 'exit')
  const written = text(child.stdout)
  for (const piece of input) {
    child.stdin.write(piece)
    await new Promise(resolve => setTimeout(resolve, 10)) // So that each piece arrives by itself.
  }
  child.stdin.end()
  const [code] = await exit
  const lines = (await written).split('\n').filter(Boolean)
  return { code, output: lines.map(line => JSON.parse(line)) }
}
