/** A request's way from the window to the engine and back, against a bare socket that echoes. */
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { WebSocketServer } from 'ws'
import { endEngine } from '../test/kit/engine'
import { startEngine, windowPage } from './app'
import { print, ratio } from './ratio'

const ROUNDS = 15
const REQUESTS = 400

const userData = await mkdtemp(join(tmpdir(), 'halvo-bench-'))
const engine = startEngine([`--user-data-dir=${userData}`])
const page = await windowPage(userData, engine)
// Waits until the app has drawn itself, so that its start doesn't count in the first round.
await page.waitForSelector('.app')

const server = createServer().listen(0, '127.0.0.1')
await once(server, 'listening')
// `ws` hands over even text as bytes, so `binary: false` is needed to send it back as a text
// frame.
new WebSocketServer({ server }).on('connection', socket =>
  socket.on('message', data => socket.send(data, { binary: false })),
)
const { port } = server.address() as AddressInfo

const bare: number[] = []
const whole: number[] = []
// The two take turns, so a machine that slows down midway slows both, and `ratio` compares their
// medians over the 15 rounds.
for (let round = 0; round < ROUNDS; round++) {
  bare.push(await page.evaluate(echo, port, REQUESTS))
  whole.push(await page.evaluate(ask, REQUESTS))
}
print("A request's round trip, against a bare socket", ratio(whole, bare), 'at most 1.3')
await endEngine(engine)
server.close()
server.closeAllConnections()
await rm(userData, { recursive: true, force: true, maxRetries: 10 })

/**
 * Runs inside the page, as `ask` does: `evaluate` sends only the function's source, so it can use
 * its arguments and the page's globals but no constant of this module.
 */
async function echo(port: number, requests: number): Promise<number> {
  const socket = new WebSocket(`ws://127.0.0.1:${port}`)
  await new Promise(resolve => socket.addEventListener('open', resolve))
  // The clock starts once the socket is open, which leaves the handshake out.
  const started = performance.now()
  for (let sent = 0; sent < requests; sent++) {
    await new Promise(resolve => {
      // Listens before it sends, and once only, so each reply releases just its own request.
      socket.addEventListener('message', resolve, { once: true })
      socket.send('[1,"project:defaultRoot"]')
    })
  }
  const took = performance.now() - started
  socket.close()
  return took
}

async function ask(requests: number): Promise<number> {
  const started = performance.now()
  // One request at a time, as in `echo`, so both measure waiting and not throughput.
  for (let sent = 0; sent < requests; sent++) await app.defaultWorkspaceRoot()
  return performance.now() - started
}
